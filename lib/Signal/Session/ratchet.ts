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
import { MISSING_KEYS_ERROR_TEXT } from '../../Utils/incoming/stanza-errors'
import { MAC_LENGTH, type SignalMessage, writeSignalMessage } from './messages'

/** A Double Ratchet session. Immutable: each message yields a new state, which takes effect once it is stored. */
export interface Session {
  /** The peer's. Public keys here have their type byte, except in our own key pairs. */
  identityKey: Uint8Array
  registrationId: number
  /** The initiator's ephemeral key. It identifies the session among those with one peer. */
  baseKey: Uint8Array
  /** The peer's pre-keys that we initiated with. While set, we send pre-key messages; the peer's reply clears it. */
  pending?: { preKeyId?: number; signedPreKeyId: number }
  rootKey: Uint8Array
  /** Our current ratchet key. Its public half goes into each message that we send. */
  ratchetKeyPair: CurveKeyPair
  sending: Chain
  /** The length of our previous sending chain. */
  previousCounter: number
  /** One for each of the peer's ratchet keys, latest first. */
  receiving: ReceivingChain[]
}

export interface Chain {
  key: Uint8Array
  /** The index of the next message. */
  counter: number
}

interface ReceivingChain extends Chain {
  ratchetKey: Uint8Array
  /** The seeds of skipped message keys, for messages that arrive out of order. */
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
  return { session: { ...session, sending: nextChain(sending) }, message }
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

  const { rootKey, chain } = known ? { rootKey: session.rootKey, chain: known } : receivingRatchetStep(session, message)
  const { seed, rest } = takeMessageSeed(chain, message.counter)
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
  const answer = sendingRatchetStep(rootKey, message.ratchetKey)
  return { session: { ...read, ...answer, receiving, previousCounter: session.sending.counter }, plaintext }
}

export const hasChain = (session: Session, message: SignalMessage): boolean => chainOf(session, message) !== undefined

const chainOf = ({ receiving }: Session, { ratchetKey }: SignalMessage): ReceivingChain | undefined =>
  receiving.find(chain => equalBytes(chain.ratchetKey, ratchetKey))

export const equalBytes = (one: Uint8Array, other: Uint8Array): boolean => Buffer.compare(one, other) === 0

/** The first half of a DH ratchet step: the receiving chain for the peer's new ratchet key. */
function receivingRatchetStep({ rootKey, ratchetKeyPair }: Session, { ratchetKey }: SignalMessage) {
  const step = ratchetStep(rootKey, ratchetKeyPair, ratchetKey)
  return { rootKey: step.rootKey, chain: { ...step.chain, ratchetKey, skipped: [] } }
}

/** The second half of a DH ratchet step: a new ratchet key pair of ours, and its sending chain. */
export function sendingRatchetStep(rootKey: Uint8Array, peerRatchetKey: Uint8Array) {
  const ratchetKeyPair = Curve.generateKeyPair()
  const step = ratchetStep(rootKey, ratchetKeyPair, peerRatchetKey)
  return { rootKey: step.rootKey, ratchetKeyPair, sending: step.chain }
}

function ratchetStep(rootKey: Uint8Array, own: CurveKeyPair, peerRatchetKey: Uint8Array) {
  return deriveRootAndChain(Curve.sharedKey(own.private, peerRatchetKey), { salt: rootKey, info: 'WhisperRatchet' })
}

export function deriveRootAndChain(secret: Uint8Array, options: { salt?: Uint8Array; info: string }) {
  const keys = hkdf(secret, 64, options)
  return { rootKey: keys.subarray(0, 32), chain: { key: keys.subarray(32), counter: 0 } }
}

/**
 * Returns one message's key seed, and `rest`, which builds the chain with that seed consumed. `rest` also derives the
 * skipped seeds, which is half of the work, so it is called only after the MAC check.
 */
function takeMessageSeed(chain: ReceivingChain, counter: number): { seed: Uint8Array; rest(): ReceivingChain } {
  if (counter < chain.counter) {
    const found = chain.skipped.find(key => key.counter === counter)
    // A duplicate, or older than the skipped keys that are kept
    if (!found) throw new Error(MISSING_KEYS_ERROR_TEXT)
    return { seed: found.seed, rest: () => ({ ...chain, skipped: chain.skipped.filter(key => key !== found) }) }
  }

  const passed: Chain[] = []
  let current: Chain = chain
  for (; current.counter < counter; current = nextChain(current)) passed.push(current)
  const rest = () => {
    const skipped = passed.map(position => ({ counter: position.counter, seed: messageSeed(position) }))
    return { ...chain, ...nextChain(current), skipped: [...chain.skipped, ...skipped].slice(-MAX_SKIPPED) }
  }
  return { seed: messageSeed(current), rest }
}

const MESSAGE_SEED = Buffer.from([1])
const CHAIN_SEED = Buffer.from([2])

const messageSeed = (chain: Chain): Uint8Array => hmacSign(MESSAGE_SEED, chain.key)
const nextChain = ({ key, counter }: Chain): Chain => ({ key: hmacSign(CHAIN_SEED, key), counter: counter + 1 })

function messageKeys(seed: Uint8Array) {
  const keys = hkdf(seed, 80, { info: 'WhisperMessageKeys' })
  return { cipherKey: keys.subarray(0, 32), macKey: keys.subarray(32, 64), iv: keys.subarray(64) }
}

const macOf = (content: Uint8Array, macKey: Uint8Array, sender: Uint8Array, receiver: Uint8Array): Uint8Array =>
  hmacSign(Buffer.concat([sender, receiver, content]), macKey).subarray(0, MAC_LENGTH)
