/*
 * Runs the pre-key functions against a fake server and an in-memory key store, on fake timers, so
 * that waits of up to 30 s pass at once. The mocked `query` stands for the server: it records the
 * key ids of each upload and answers it through `onUpload`, and gives every other request `reply`.
 * Credential updates travel through a real event buffer back into the credentials, which lets a
 * later upload continue from the ids that an earlier one used. The tests then compare the recorded
 * ids, the stored keys and the error messages.
 */
import { pino } from 'pino'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { CurveKeyPair, SignalKeyStore } from '../../Types/auth'
import { connectionClosed } from '../../Utils/common/timing'
import { initAuthCreds } from '../../Utils/keys/auth-utils'
import { addTransactionCapability } from '../../Utils/keys/key-store'
import { makeEventBuffer } from '../../Utils/records/event-buffer'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { Connection } from './connection'
import { digestKeyBundle, rotateSignedPreKey, uploadPreKeys, uploadPreKeysToServerIfRequired } from './pre-keys'
import { query } from './requests'

// Vitest hoists this above the imports, so `pre-keys.ts` gets the fake `query` too. One fixed tag
// is enough, as the fake doesn't match replies by id.
vi.mock('./requests', () => ({ query: vi.fn(), generateMessageTag: () => 'tag' }))

const logger = pino({ level: 'silent' })
const answer = (...content: BinaryNode[]): BinaryNode => ({ tag: 'iq', attrs: {}, content })
/** The ids of the pre-keys in each upload that the service has seen. */
let uploads: number[][]
let preKeys: Map<string, CurveKeyPair>
let connection: Connection
/** The server's reply to everything but an upload; `onUpload` answers those. */
let reply: BinaryNode
let onUpload: () => unknown

beforeEach(() => {
  vi.useFakeTimers()
  uploads = []
  preKeys = new Map()
  reply = answer()
  onUpload = () => answer()
  // Only uploads have a "list" child; counts, digests and rotations get `reply`. The ids are noted
  // before `onUpload` answers, so refused attempts are recorded as well.
  vi.mocked(query).mockImplementation(async (_connection, node) => {
    const list = getBinaryNodeChild(node, 'list')
    if (!list) return reply
    const ids = getBinaryNodeChildren(list, 'key').map(key => getBinaryNodeChild(key, 'id')?.content as Uint8Array)
    // Ids are three bytes, big-endian: 00 01 2c reads as 300.
    uploads.push(ids.map(id => Buffer.from(id).readUIntBE(0, 3)))
    return (await onUpload()) as BinaryNode
  })

  const store = {
    get: async (_type, ids) => Object.fromEntries(ids.map(id => [id, preKeys.get(id) as never])),
    set: async data => {
      for (const [id, pair] of Object.entries(data['pre-key'] ?? {})) if (pair) preKeys.set(id, pair)
    },
  } satisfies SignalKeyStore
  const creds = initAuthCreds()
  const ending = new AbortController()
  const ev = makeEventBuffer(logger)
  // Without this merge, an emitted `signedPreKey` would never reach the credentials, and the
  // rotation test would still see the old key id.
  ev.on('creds.update', update => Object.assign(creds, update))
  const keys = addTransactionCapability(store, logger, { maxCommitRetries: 1 })
  connection = { creds, keys, ev, logger, ending } as unknown as Connection
})
afterEach(() => vi.useRealTimers())

const range = (first: number, count: number) => Array.from({ length: count }, (_, index) => first + index)
/**
 * The catch is attached before the timers run, so a rejection on the way is already handled. Gives
 * the error's message, or the value on success.
 */
const settle = async <T>(work: Promise<T>) => {
  const outcome = work.catch(error => error.message)
  await vi.runAllTimersAsync()
  return outcome
}

describe('the pre-key check at login', () => {
  const newest = { private: Buffer.of(1), public: Buffer.of(2) }
  // The threshold is inclusive: 5 on the server uploads ids 11 to 15, while 6 uploads none. NaN
  // fails both `=== 0` and `<= 5`, so with the newest key stored there is no reason to upload.
  test.each([
    ['uploads a full stock when the server has none', 0, true, range(11, 812)],
    ['uploads a few when the server runs low', 5, true, range(11, 5)],
    ['uploads none when the server has enough', 6, true, undefined],
    ['uploads a few when the newest one is missing from the key store', 6, false, range(11, 5)],
    ['uploads none when the count is not a number', Number.NaN, true, undefined],
  ])('%s', async (_name, value, newestIsStored, uploaded) => {
    // The newest pre-key is `nextPreKeyId - 1`, hence id 10 in the store below.
    Object.assign(connection.creds, { nextPreKeyId: 11, firstUnuploadedPreKeyId: 11 })
    if (newestIsStored) preKeys.set('10', newest)
    reply = answer({ tag: 'count', attrs: { value: `${value}` } })
    await uploadPreKeysToServerIfRequired(connection)
    expect(uploads).toEqual(uploaded ? [uploaded] : [])
    expect(preKeys.size).toBe((newestIsStored ? 1 : 0) + (uploaded?.length ?? 0))
  })
})

describe('a pre-key upload', () => {
  test('is shared by concurrent callers, and tried four times, each time with new keys', async () => {
    onUpload = () => Promise.reject(new Error('refused'))
    const start = Date.now()
    // The second call joins the first one's promise, so its count of 7 has no effect and each
    // attempt carries two keys. The pauses add up to 1000 + 2000 + 4000 = 7000 ms.
    const both = [uploadPreKeys(connection, 2), uploadPreKeys(connection, 7)].map(upload =>
      upload.catch(error => [error.message, Date.now() - start]),
    )
    await vi.runAllTimersAsync()
    expect(await Promise.all(both)).toEqual([
      ['refused', 7000],
      ['refused', 7000],
    ])
    expect(uploads).toEqual([1, 3, 5, 7].map(first => range(first, 2)))
  })

  test('fails after 30 s without an answer, and the next one starts at once', async () => {
    // This upload never settles, so only the 30 s timer can end it. Its ids 1 to 5 stay used, and
    // the next upload begins at 6.
    onUpload = () => new Promise(() => {})
    expect(await settle(uploadPreKeys(connection))).toBe('Pre-key upload timeout')
    onUpload = () => answer()
    expect(await settle(uploadPreKeys(connection))).toBeUndefined()
    expect(uploads).toEqual([range(1, 5), range(6, 5)])
  })

  // At 500 ms the first attempt has stored its five keys, been refused and entered the 1000 ms
  // pause. At 0 the abort comes before the keys are stored, and the transaction throws without
  // saving them.
  test.each([
    ['while it waits for another attempt', 500, 5],
    ['while it makes its keys', 0, 0],
  ])('stops when the socket ends %s', async (_name, endAfter, stored) => {
    onUpload = () => Promise.reject(new Error('refused'))
    const upload = uploadPreKeys(connection)
    upload.catch(() => {})
    if (endAfter) await vi.advanceTimersByTimeAsync(endAfter)
    connection.ending.abort(connectionClosed())
    expect(await settle(upload)).toBe('Connection Closed')
    expect(preKeys.size).toBe(stored)
    expect(uploads).toHaveLength(stored ? 1 : 0)
    // Neither the 30 s timeout nor the retry pause may outlive the socket.
    expect(vi.getTimerCount()).toBe(0)
  })
})

test('when the service has no digest of our keys, the digest check uploads pre-keys and still rejects', async () => {
  expect(await settle(digestKeyBundle(connection))).toBe('encrypt/get digest returned no digest node')
  // With a digest present the check returns early, so `uploads` still holds only the batch from
  // the first call.
  reply = answer({ tag: 'digest', attrs: {} })
  expect(await settle(digestKeyBundle(connection))).toBeUndefined()
  expect(uploads).toEqual([range(1, 5)])
})

test('the signed pre-key changes only when the service has taken the new one', async () => {
  await rotateSignedPreKey(connection)
  expect(connection.creds.signedPreKey.keyId).toBe(2)
  // The new key is emitted only after the query resolves, so a refusal leaves key id 2 in place.
  vi.mocked(query).mockRejectedValue(new Error('refused'))
  await expect(rotateSignedPreKey(connection)).rejects.toThrow('refused')
  expect(connection.creds.signedPreKey.keyId).toBe(2)
})
