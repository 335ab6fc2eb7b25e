/*
 * Checks how pre-keys are handed out and published, how key bundles of other devices become
 * sessions, and which devices a message goes to. Keys are generated and nodes parsed for real,
 * while the key store and the session repository are small fakes. Expected values are literal ids,
 * bytes and addresses, so a change to the counters or the wire format fails here.
 */
import { describe, expect, test } from 'vitest'
import type { CurveKeyPair, SignalKeyStore } from '../../Types/auth'
import { getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { initAuthCreds } from './auth-utils'
import {
  extractDeviceJids,
  extractE2ESessionFromRetryReceipt,
  getNextPreKeys,
  getNextPreKeysNode,
  parseAndInjectE2ESessions,
  xmppPreKey,
} from './signal'

const node = (tag: string, content?: BinaryNode['content'], attrs: BinaryNode['attrs'] = {}): BinaryNode => ({
  tag,
  attrs,
  content,
})

/**
 * Holds pre-keys only and ignores deletions. Each requested id comes back, with null where nothing
 * is stored.
 */
function memoryKeys(): SignalKeyStore {
  const rows = new Map<string, CurveKeyPair>()
  return {
    get: async (_type, ids) => Object.fromEntries(ids.map(id => [id, (rows.get(id) as never) ?? null])),
    set: async data => {
      for (const [id, pair] of Object.entries(data['pre-key'] ?? {})) if (pair) rows.set(id, pair)
    },
  }
}

describe('pre-keys', () => {
  // `next` and `first` are the counters before the call, `listed` the first and last id handed
  // out, `update` the counters afterwards. With next 20, first 18 and count 5, the last id is 22,
  // so 20 to 22 are generated and both counters become 23. With count 0 the last id is 9, and
  // taking the maximum keeps 20 and 10.
  test.each([
    ['are generated for the first upload', { next: 1, first: 1, count: 812, listed: [1, 812], update: [813, 813] }],
    ['generated earlier are used first', { next: 20, first: 10, count: 5, listed: [10, 14], update: [20, 15] }],
    ['are generated where too few are left', { next: 20, first: 18, count: 5, listed: [18, 22], update: [23, 23] }],
    ['stay unused when none are asked for', { next: 20, first: 10, count: 0, listed: [], update: [20, 10] }],
  ])('%s', async (_name, { next, first, count, listed, update }) => {
    const keys = memoryKeys()
    // Stores the ids from `first` to `next` - 1, such as 10 to 19, as an earlier call would have.
    // Without them the lookup would return fewer than `count`.
    if (first < next)
      await getNextPreKeys({ creds: { nextPreKeyId: first, firstUnuploadedPreKeyId: first }, keys }, next - first)
    const taken = await getNextPreKeys({ creds: { nextPreKeyId: next, firstUnuploadedPreKeyId: first }, keys }, count)
    expect(taken.update).toEqual({ nextPreKeyId: update[0], firstUnuploadedPreKeyId: update[1] })
    const ids = [...taken.preKeys.keys()]
    expect([ids.length, ids[0], ids.at(-1)]).toEqual([count, listed[0], listed[1]])
  })

  test('are published with the identity and the signed pre-key', async () => {
    const creds = initAuthCreds()
    creds.registrationId = 258
    const { node: request } = await getNextPreKeysNode({ creds, keys: memoryKeys() }, 2)
    const content = request.content as BinaryNode[]
    expect(content.map(({ tag }) => tag)).toEqual(['registration', 'type', 'identity', 'list', 'skey'])
    // 258 is 1 * 256 + 2, so a wrong byte order would show.
    expect(content[0]?.content).toEqual(new Uint8Array([0, 0, 1, 2]))
    expect(getBinaryNodeChildren(content[3], 'key')).toHaveLength(2)
    // 70,000 is 0x011170, which needs all three bytes of the id.
    const [id] = xmppPreKey(creds.noiseKey, 70_000).content as BinaryNode[]
    expect(id?.content).toEqual(new Uint8Array([1, 0x11, 0x70]))
  })
})

describe('key bundles of others', () => {
  // The parts have different fill bytes, so that a value read from the wrong node does not match.
  const key = (fill: number, length = 32) => Buffer.alloc(length, fill)
  const signedPreKey = node('skey', [
    node('id', Buffer.of(0, 0, 7)),
    node('value', key(2)),
    node('signature', key(3, 64)),
  ])
  const preKey = node('key', [node('id', Buffer.of(1, 0, 0)), node('value', key(4))])
  const registration = node('registration', Buffer.of(0, 0, 1, 0))
  const identity = node('identity', key(1))
  // Public keys gain a leading byte 5, which makes them 33 bytes long; the signature stays as it
  // is.
  const session = {
    registrationId: 256,
    identityKey: Buffer.concat([Buffer.of(5), key(1)]),
    signedPreKey: { keyId: 7, publicKey: Buffer.concat([Buffer.of(5), key(2)]), signature: key(3, 64) },
    preKey: { keyId: 65_536, publicKey: Buffer.concat([Buffer.of(5), key(4)]) },
  }

  test('if one is missing or invalid, the others still give sessions, then the first error is thrown', async () => {
    // `b` carries an error and `c` lacks the identity key. Both failures are collected, but only
    // that of `b` is thrown.
    const user = (jid: string, ...content: BinaryNode[]) => node('user', content, { jid })
    const reply = node('iq', [
      node('list', [
        user('a', registration, identity, signedPreKey, preKey),
        user('b', node('error', undefined, { code: '406', text: 'not-acceptable' })),
        user('c', registration, signedPreKey),
        user('d', registration, identity, signedPreKey),
      ]),
    ])
    const injected: unknown[] = []
    const outcome = parseAndInjectE2ESessions(reply, {
      injectE2ESession: async options => {
        injected.push(options)
      },
    })
    await expect(outcome).rejects.toMatchObject({ message: 'not-acceptable', data: 406 })
    const { preKey: _, ...withoutPreKey } = session
    expect(injected).toEqual([
      { jid: 'a', session },
      { jid: 'd', session: withoutPreKey },
    ])
    // Without a list there are no users, so the repository, which would reject, is not called.
    await parseAndInjectE2ESessions(node('iq'), { injectE2ESession: () => Promise.reject(new Error('nobody')) })
  })

  const type = node('type', Buffer.of(5))
  const { preKey: _, ...withoutPreKey } = session
  // The registration node sits beside `keys` in the receipt, not inside it. The 33-byte pre-key
  // fails because a receipt allows only 32 bytes, and a one-time pre-key that is present but
  // unreadable refuses the whole bundle instead of counting as absent.
  test.each([
    ['is read whole', [type, identity, signedPreKey, preKey], registration, session],
    ['may lack the one-time pre-key', [type, identity, signedPreKey], registration, withoutPreKey],
    ['is refused without an identity key', [type, signedPreKey], registration, null],
    ['is refused with another key type', [node('type', Buffer.of(5, 5)), identity, signedPreKey], registration, null],
    [
      'is refused with a short registration id',
      [type, identity, signedPreKey],
      node('registration', Buffer.of(0, 0, 1)),
      null,
    ],
    [
      'is refused with a 33-byte pre-key',
      [type, identity, signedPreKey, node('key', [node('id', key(0, 3)), node('value', key(4, 33))])],
      registration,
      null,
    ],
  ])("a retry receipt's bundle %s", (_name, bundle, registered, expected) => {
    expect(extractE2ESessionFromRetryReceipt(node('receipt', [node('keys', bundle), registered]))).toEqual(expected)
  })
})

describe('the devices of a message', () => {
  // NaN is falsy, so by default a device counts as having no key index.
  const device = (id: number, keyIndex = Number.NaN, isHosted = false) => ({ id, keyIndex, isHosted })
  const devicesOf = (id: string, deviceList: ReturnType<typeof device>[], excludeZeroDevices = false) =>
    extractDeviceJids([{ id, devices: { deviceList } }], '1:2@s.whatsapp.net', '9:2@lid', excludeZeroDevices).map(
      address => `${address.user}:${address.device}@${address.server} ${address.domainType}`,
    )

  // Device 3 is dropped for lack of a key index. Device 2 has one, so it stays for user 5 but not
  // for 1 and 9, where it is this device.
  test.each([
    ['linked devices without a key index', '5@s.whatsapp.net', ['5:0@s.whatsapp.net 0', '5:2@s.whatsapp.net 0']],
    ['this device', '1@s.whatsapp.net', ['1:0@s.whatsapp.net 0']],
    ['this device under its LID', '9@lid', ['9:0@lid 1']],
  ])('exclude %s', (_name, user, expected) => {
    expect(devicesOf(user, [device(0), device(3), device(2, 4)])).toEqual(expected)
  })

  test('have an address at hosted.lid if marked as hosted, and leave out phones (device 0) with `excludeZeroDevices`', () => {
    const list = [device(0), device(99, 1, true), device(3, 1)]
    expect(devicesOf('5@lid', list, true)).toEqual(['5:99@hosted.lid 129', '5:3@lid 1'])
  })
})
