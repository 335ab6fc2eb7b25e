import { LRUCache } from 'lru-cache'
import { TimeMs } from '../../Defaults/constants'
import type { CurveKeyPair } from '../../Types/auth'
import { getNextPreKeys } from '../../Utils/keys/signal'
import { getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { PRE_KEY_TRANSACTION } from '../core/pre-keys'
import { emit } from '../emit'
import { authorOf } from './stanza-limits'
import type { OfferedPreKeys, PreKey, ReceivingState } from './state'

export const newOfferedPreKeys = (): OfferedPreKeys => ({
  latest: new LRUCache({ max: 5000 }),
  repeated: new LRUCache({ max: 1000, ttl: 5 * TimeMs.Minute, ttlAutopurge: true }),
})

/**
 * A one-time pre-key for a retry receipt, reserved for `device` and stored before it is sent. Only use removes a
 * pre-key, so the device is offered the same one until then, which keeps the store from growing.
 */
export async function offerPreKey(receiving: ReceivingState, device: string): Promise<PreKey> {
  const { latest, repeated } = receiving.offeredPreKeys
  const id = latest.get(device)
  const pair = id === undefined ? undefined : await readPreKey(receiving, id)
  if (id !== undefined && pair) {
    repeated.set(device, { id, pair })
    return { id, pair }
  }
  const fresh = await takePreKey(receiving)
  latest.set(device, fresh.id)
  return fresh
}

function takePreKey({ inner }: ReceivingState): Promise<PreKey> {
  const { creds, keys } = inner.authState
  return keys.transaction(async () => {
    const { preKeys, update } = await getNextPreKeys({ creds, keys }, 1)
    // The next socket takes its ids from the saved credentials, which an ended socket can no longer update
    inner.ended.throwIfAborted()
    emit(inner, 'creds.update', update)
    const [next] = preKeys
    if (!next) throw new Error('the next pre-key is missing from the store')
    return { id: next[0], pair: next[1] }
  }, PRE_KEY_TRANSACTION)
}

/**
 * A device that got the same pre-key in several retry receipts starts a session with it for each, and the first removes
 * it from the store. So for a few minutes it is restored while that device's "pkmsg"s are decrypted.
 */
export async function withRepeatedPreKey(
  receiving: ReceivingState,
  message: BinaryNode,
  decrypt: () => Promise<void>,
): Promise<void> {
  const preKey = receiving.offeredPreKeys.repeated.get(authorOf(message.attrs))
  if (!preKey || !getBinaryNodeChildren(message, 'enc').some(({ attrs }) => attrs.type === 'pkmsg')) return decrypt()

  const wasUsed = await setPresent(receiving, preKey, true)
  try {
    await decrypt()
  } finally {
    if (wasUsed) await setPresent(receiving, preKey, false)
  }
}

/** Returns whether the store changed. Never rejects: a decrypted message must still be delivered. */
async function setPresent(receiving: ReceivingState, { id, pair }: PreKey, isPresent: boolean): Promise<boolean> {
  try {
    if (!!(await readPreKey(receiving, id)) === isPresent) return false
    await receiving.inner.authState.keys.set({ 'pre-key': { [id]: isPresent ? pair : null } })
    return true
  } catch (error) {
    receiving.config.logger.warn({ error, keyId: id }, 'failed to lend a used pre-key')
    return false
  }
}

const readPreKey = async ({ inner }: ReceivingState, id: number): Promise<CurveKeyPair | null | undefined> =>
  (await inner.authState.keys.get('pre-key', [`${id}`]))[id]
