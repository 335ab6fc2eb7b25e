import { timingSafeEqual } from 'node:crypto'
import type { CurveKeyPair } from '../../Types/auth'
import type { StepBudget } from '../../Types/signal'
import {
  aesDecryptWithIV,
  aesEncrypWithIV,
  Curve,
  generateSignalPubKey,
  hkdf,
  hmacSign,
} from '../../Utils/common/crypto'
import { MAC_LENGTH, type SignalMessage, writeSignalMessage } from './messages'

/** One session. It is never changed: each message leads to a new one, which counts once it is stored. */
export interface Session {
  /** The peer's. Like all public keys here but those of our own pairs, it has its type byte. */
  identityKey: Uint8Array
  registrationId: number
  /** Made by the side that began. It tells the sessions with one peer apart. */
  baseKey: Uint8Array
  /** Which of the peer's keys we began with. The peer is told with each message until it has answered. */
  pending?: { preKeyId?: number; signedPreKeyId: number }
  rootKey: Uint8Array
  /** Under its public half our messages go out. */
  ratchetKeyPair: CurveKeyPair
  sending: Chain
  /** How many messages went out under the ratchet key before. */
  previousCounter: number
  /** One for each of the peer's ratchet keys, latest first. */
  receiving: ReceivingChain[]
}

export interface Chain {
  key: Uint8Array
  /** The number of the next message. */
  counter: number
}

interface ReceivingChain extends Chain {
  ratchetKey: Uint8Array
  /** What messages need that were overtaken and may still come. */
  skipped: { counter: number; seed: Uint8Array }[]
}

const MAX_RECEIVING_CHAINS = 5
const MAX_SKIPPED = 2000

export function encryptInSession(session: Session, ownIdentity: Uint8Array, plaintext: Uint8Array) {
  const { sending, ratchetKeyPair, previousCounter, identityKey } = session
  const { cipherKey, macKey, iv } = messageKeys(messageSeed(sending))
  const content = writeSignalMessage({
    ratchetKey: generateSignalPubKey(ratchetKeyPair.public),
    counter: sending.counter,
    previousCounter,
    ciphertext: aesEncrypWithIV(plaintext, cipherKey, iv),
  })
  const message = Buffer.concat([content, macOf(content, macKey, ownIdentity, identityKey)])
  return { session: { ...session, sending: next(sending) }, message }
}

export async function decryptInSession(
  session: Session,
  ownIdentity: Uint8Array,
  message: SignalMessage,
  budget: StepBudget,
) {
  const known = chainOf(session, message)
  const gap = message.counter - (known?.counter ?? 0)
  if (gap > MAX_SKIPPED) throw new Error(`Over ${MAX_SKIPPED} messages into the future!`)
  if (gap > 0) await budget.spend(gap)

  const { rootKey, chain } = known ? { rootKey: session.rootKey, chain: known } : followPeer(session, message)
  const { seed, rest } = takeSeed(chain, message.counter)
  const { cipherKey, macKey, iv } = messageKeys(seed)
  if (!timingSafeEqual(message.mac, macOf(message.content, macKey, session.identityKey, ownIdentity))) {
    throw new Error('Bad MAC')
  }
  const plaintext = aesDecryptWithIV(message.ciphertext, cipherKey, iv)

  const read = { ...session, pending: undefined }
  if (known) {
    const receiving = session.receiving.map(other => (other === known ? rest() : other))
    return { session: { ...read, receiving }, plaintext }
  }
  const receiving = [rest(), ...session.receiving].slice(0, MAX_RECEIVING_CHAINS)
  const answer = answerPeer(rootKey, message.ratchetKey)
  return { session: { ...read, ...answer, receiving, previousCounter: session.sending.counter }, plaintext }
}

export const hasChain = (session: Session, message: SignalMessage): boolean => chainOf(session, message) !== undefined

const chainOf = ({ receiving }: Session, { ratchetKey }: SignalMessage): ReceivingChain | undefined =>
  receiving.find(chain => isSame(chain.ratchetKey, ratchetKey))

export const isSame = (one: Uint8Array, other: Uint8Array): boolean => Buffer.compare(one, other) === 0

/** The peer's messages come under a new ratchet key. */
function followPeer({ rootKey, ratchetKeyPair }: Session, { ratchetKey }: SignalMessage) {
  const turned = turnRatchet(rootKey, ratchetKeyPair, ratchetKey)
  return { rootKey: turned.rootKey, chain: { ...turned.chain, ratchetKey, skipped: [] } }
}

/** And our next ones go out under a new one of ours. */
export function answerPeer(rootKey: Uint8Array, peerRatchetKey: Uint8Array) {
  const ratchetKeyPair = Curve.generateKeyPair()
  const turned = turnRatchet(rootKey, ratchetKeyPair, peerRatchetKey)
  return { rootKey: turned.rootKey, ratchetKeyPair, sending: turned.chain }
}

function turnRatchet(rootKey: Uint8Array, own: CurveKeyPair, peerRatchetKey: Uint8Array) {
  return rootKeys(Curve.sharedKey(own.private, peerRatchetKey), { salt: rootKey, info: 'WhisperRatchet' })
}

export function rootKeys(secret: Uint8Array, options: { salt?: Uint8Array; info: string }) {
  const keys = hkdf(secret, 64, options)
  return { rootKey: keys.subarray(0, 32), chain: { key: keys.subarray(32), counter: 0 } }
}

/**
 * Takes one message's seed out of a chain. No other message gets it again. `rest` derives the skipped seeds, which is
 * half of the work: it is called once the MAC has been checked.
 */
function takeSeed(chain: ReceivingChain, counter: number): { seed: Uint8Array; rest(): ReceivingChain } {
  if (counter < chain.counter) {
    const found = chain.skipped.find(key => key.counter === counter)
    if (!found) throw new Error('Key used already or never filled')
    return { seed: found.seed, rest: () => ({ ...chain, skipped: chain.skipped.filter(key => key !== found) }) }
  }

  const passed: Chain[] = []
  let current: Chain = chain
  for (; current.counter < counter; current = next(current)) passed.push(current)
  const rest = () => {
    const skipped = passed.map(position => ({ counter: position.counter, seed: messageSeed(position) }))
    return { ...chain, ...next(current), skipped: [...chain.skipped, ...skipped].slice(-MAX_SKIPPED) }
  }
  return { seed: messageSeed(current), rest }
}

const MESSAGE_SEED = Buffer.from([1])
const CHAIN_SEED = Buffer.from([2])

const messageSeed = (chain: Chain): Uint8Array => hmacSign(MESSAGE_SEED, chain.key)
const next = ({ key, counter }: Chain): Chain => ({ key: hmacSign(CHAIN_SEED, key), counter: counter + 1 })

function messageKeys(seed: Uint8Array) {
  const keys = hkdf(seed, 80, { info: 'WhisperMessageKeys' })
  return { cipherKey: keys.subarray(0, 32), macKey: keys.subarray(32, 64), iv: keys.subarray(64) }
}

const macOf = (content: Uint8Array, macKey: Uint8Array, sender: Uint8Array, receiver: Uint8Array): Uint8Array =>
  hmacSign(Buffer.concat([sender, receiver, content]), macKey).subarray(0, MAC_LENGTH)
