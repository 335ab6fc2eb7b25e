import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { KEY_BUNDLE_TYPE } from '../../Defaults/constants'
import type {
  AuthenticationCreds,
  CurveKeyPair,
  SignalIdentity,
  SignalKeyStore,
  SignedCurveKeyPair,
} from '../../Types/auth'
import type { E2ESession, SignalRepository } from '../../Types/signal'
import {
  assertNodeErrorFree,
  getBinaryNodeChild,
  getBinaryNodeChildBuffer,
  getBinaryNodeChildren,
  getBinaryNodeChildUInt,
} from '../../WABinary/generic-utils'
import { getServerFromDomainType, jidDecode, USER_SERVER_JID, WAJIDDomains } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { USyncResultEntry } from '../../WAUSync/usync-query'
import { Curve, generateSignalPubKey } from '../common/crypto'
import { encodeBigEndian } from '../common/numbers'

type PreKeys = Map<number, CurveKeyPair>
type PreKeyState = { creds: PreKeyCounters; keys: SignalKeyStore }
/** The next id to generate, and the lowest id not handed out yet. */
export type PreKeyCounters = Pick<AuthenticationCreds, 'nextPreKeyId' | 'firstUnuploadedPreKeyId'>

/** Key generation and session setup are CPU-bound, so they yield to the event loop after this many. */
const KEYS_PER_TURN = 10

// One-time pre-keys

/** Generates the pre-keys still needed to hand out `count`; those generated earlier and not handed out come first. */
export async function generateOrGetPreKeys(
  { nextPreKeyId, firstUnuploadedPreKeyId }: PreKeyCounters,
  count: number,
): Promise<{ newPreKeys: PreKeys; lastPreKeyId: number; preKeysRange: [first: number, count: number] }> {
  const lastPreKeyId = firstUnuploadedPreKeyId + count - 1
  const newPreKeys: PreKeys = new Map()
  for (let id = nextPreKeyId; id <= lastPreKeyId; id++) {
    newPreKeys.set(id, Curve.generateKeyPair())
    if (newPreKeys.size % KEYS_PER_TURN === 0) await yieldToEventLoop()
  }
  return { newPreKeys, lastPreKeyId, preKeysRange: [firstUnuploadedPreKeyId, count] }
}

/** The stored pre-keys with ids from `min` up to, but not including, `limit`. */
export async function getPreKeys(keys: SignalKeyStore, min: number, limit: number): Promise<PreKeys> {
  const ids = Array.from({ length: Math.max(0, limit - min) }, (_, index) => min + index)
  const stored = await keys.get('pre-key', ids.map(String))
  return new Map(
    ids.flatMap(id => {
      const preKey = stored[id]
      return preKey ? [[id, preKey] as const] : []
    }),
  )
}

/**
 * Takes the next pre-keys to hand out. The caller runs it in a transaction and emits the update at once: an id is never
 * handed out twice, even if it did not arrive.
 */
export async function getNextPreKeys(
  { creds, keys }: PreKeyState,
  count: number,
): Promise<{ update: PreKeyCounters; preKeys: PreKeys }> {
  const { newPreKeys, lastPreKeyId, preKeysRange } = await generateOrGetPreKeys(creds, count)
  await keys.set({ 'pre-key': Object.fromEntries(newPreKeys) })
  const [first] = preKeysRange
  return {
    update: {
      nextPreKeyId: Math.max(lastPreKeyId + 1, creds.nextPreKeyId),
      firstUnuploadedPreKeyId: Math.max(lastPreKeyId + 1, first),
    },
    preKeys: await getPreKeys(keys, first, first + count),
  }
}

// Our key bundle, as stanza nodes

export const xmppPreKey = (pair: CurveKeyPair, id: number): BinaryNode => ({
  tag: 'key',
  attrs: {},
  content: [
    { tag: 'id', attrs: {}, content: encodeBigEndian(id, 3) },
    { tag: 'value', attrs: {}, content: pair.public },
  ],
})

export const xmppSignedPreKey = ({ keyPair, keyId, signature }: SignedCurveKeyPair): BinaryNode => ({
  tag: 'skey',
  attrs: {},
  content: [
    { tag: 'id', attrs: {}, content: encodeBigEndian(keyId, 3) },
    { tag: 'value', attrs: {}, content: keyPair.public },
    { tag: 'signature', attrs: {}, content: signature },
  ],
})

/** The IQ that uploads the next pre-keys with the rest of the device's key bundle. */
export async function getNextPreKeysNode(
  { creds, keys }: { creds: AuthenticationCreds; keys: SignalKeyStore },
  count: number,
): Promise<{ update: PreKeyCounters; node: BinaryNode }> {
  const { update, preKeys } = await getNextPreKeys({ creds, keys }, count)
  const node: BinaryNode = {
    tag: 'iq',
    attrs: { xmlns: 'encrypt', type: 'set', to: USER_SERVER_JID },
    content: [
      { tag: 'registration', attrs: {}, content: encodeBigEndian(creds.registrationId) },
      { tag: 'type', attrs: {}, content: KEY_BUNDLE_TYPE },
      { tag: 'identity', attrs: {}, content: creds.signedIdentityKey.public },
      { tag: 'list', attrs: {}, content: [...preKeys].map(([id, pair]) => xmppPreKey(pair, id)) },
      xmppSignedPreKey(creds.signedPreKey),
    ],
  }
  return { update, node }
}

// Key bundles of others

/**
 * Builds a session for every valid key bundle in the reply, and only then rejects with the first error, so that one
 * stale device does not block the message for the others.
 */
export async function parseAndInjectE2ESessions(
  reply: BinaryNode,
  repository: Pick<SignalRepository, 'injectE2ESession'>,
): Promise<void> {
  const failures: unknown[] = []
  const users = getBinaryNodeChildren(getBinaryNodeChild(reply, 'list'), 'user')
  for (const [index, user] of users.entries()) {
    try {
      assertNodeErrorFree(user)
      const session = readKeyBundle(user, user, [32, 33])
      if (!user.attrs.jid || !session) throw new Error(`no usable key bundle for "${user.attrs.jid}"`)
      await repository.injectE2ESession({ jid: user.attrs.jid, session })
    } catch (error) {
      failures.push(error)
    }
    if (index % KEYS_PER_TURN === KEYS_PER_TURN - 1) await yieldToEventLoop()
  }
  if (failures.length) throw failures[0]
}

/** The key bundle in a retry receipt, or `null` if it is absent or malformed. */
export function extractE2ESessionFromRetryReceipt(receipt: BinaryNode): E2ESession | null {
  const bundle = getBinaryNodeChild(receipt, 'keys')
  const type = getBinaryNodeChildBuffer(bundle, 'type')
  return bundle && type && KEY_BUNDLE_TYPE.equals(type) ? readKeyBundle(bundle, receipt, [32]) : null
}

function readKeyBundle(bundle: BinaryNode, registered: BinaryNode, keyLengths: number[]): E2ESession | null {
  const publicKey = (parent: BinaryNode | undefined, tag: string) => {
    const bytes = getBinaryNodeChildBuffer(parent, tag)
    return bytes && keyLengths.includes(bytes.length) ? generateSignalPubKey(bytes) : undefined
  }
  const preKey = (node: BinaryNode | undefined) => {
    const keyId = getBinaryNodeChildUInt(node, 'id', 3)
    const value = publicKey(node, 'value')
    return isUInt(keyId) && value ? { keyId, publicKey: value } : undefined
  }

  const registrationId = getBinaryNodeChildUInt(registered, 'registration', 4)
  const identityKey = publicKey(bundle, 'identity')
  const signedNode = getBinaryNodeChild(bundle, 'skey')
  const signed = preKey(signedNode)
  const signature = getBinaryNodeChildBuffer(signedNode, 'signature')
  const oneTimeNode = getBinaryNodeChild(bundle, 'key')
  const oneTime = preKey(oneTimeNode)

  if (!isUInt(registrationId) || !identityKey || !signed || !signature || (oneTimeNode && !oneTime)) return null
  return { registrationId, identityKey, signedPreKey: { ...signed, signature }, ...(oneTime && { preKey: oneTime }) }
}

const isUInt = (value: number | undefined): value is number => Number.isInteger(value)

// Devices and identities

export interface DeviceAddress {
  user: string
  device: number
  domainType: number
  server: string
}

/** The devices that a message goes to, from a USync device query. This device is left out. */
export function extractDeviceJids(
  result: USyncResultEntry[],
  myJid: string,
  myLid: string | undefined,
  excludeZeroDevices: boolean,
): DeviceAddress[] {
  const me = jidDecode(myJid)
  const ownUsers = [me?.user, jidDecode(myLid)?.user]

  return result.flatMap(({ id, devices }) => {
    const decoded = jidDecode(id)
    if (!decoded || !Array.isArray(devices?.deviceList)) return []
    const { user, server, domainType } = decoded

    return devices.deviceList.flatMap(({ id: device, keyIndex, isHosted }) => {
      const isOwnDevice = ownUsers.includes(user) && device === (me?.device ?? 0)
      // The service refuses a request for a linked device that has no key index
      const isReachable = device === 0 ? !excludeZeroDevices : Number.isInteger(device) && keyIndex
      if (isOwnDevice || !isReachable) return []

      const domain = isHosted ? hostedDomainOf(domainType) : domainType
      return { user, device, domainType: domain, server: getServerFromDomainType(server, domain) }
    })
  })
}

const hostedDomainOf = (domainType: number) =>
  domainType === WAJIDDomains.LID ? WAJIDDomains.HOSTED_LID : WAJIDDomains.HOSTED

export const createSignalIdentity = (wid: string, accountSignatureKey: Uint8Array): SignalIdentity => ({
  identifier: { name: wid, deviceId: 0 },
  identifierKey: generateSignalPubKey(accountSignatureKey),
})
