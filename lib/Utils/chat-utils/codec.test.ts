import { Readable } from 'node:stream'
import { beforeEach, expect, test, vi } from 'vitest'
import { proto } from '../../../ZIZidur'
import type { LTHashState } from '../../Types/auth'
import type { Logger } from '../../Types/logger'
import type { BinaryNode } from '../../WABinary/types'
import { mutationKeys } from '../keys/app-state-primitives'
import { downloadContentFromMessage } from '../media/media-download'
import {
  chatModificationToAppPatch,
  decodePatches,
  decodeSyncdMutations,
  decodeSyncdSnapshot,
  downloadExternalBlob,
  encodeSyncdPatch,
  ensureLTHashStateVersion,
  extractSyncdPatches,
  isAppStateSyncIrrecoverable,
  isMissingKeyError,
  type KeyLookup,
  makeLtHashGenerator,
  newLTHashState,
} from './index'

vi.mock('../keys/app-state-primitives', { spy: true })
vi.mock('../media/media-download')

const NAME = 'regular_high'
const KEY_ID = 'AAECAwQF'
const getKey: KeyLookup = async id => (id === KEY_ID ? { keyData: Buffer.alloc(32, 7) } : undefined)
const warn = vi.fn()
const logger = { warn } as unknown as Logger
const warnings = () => warn.mock.calls.map(([, text]) => text)

beforeEach(() => {
  vi.stubEnv('ZODADEZ_APP_STATE_KEYS_LABEL', 'keys')
  vi.stubEnv('ZODADEZ_APP_STATE_HASH_LABEL', 'hash')
  warn.mockClear()
})

/** One patch for each chat that is muted, from version 1 on, and the states before and after each. */
async function mutePatches(...jids: string[]) {
  const patches: proto.SyncdPatch[] = []
  const states = [newLTHashState()]
  for (const jid of jids) {
    const change = chatModificationToAppPatch({ mute: states.length }, jid)
    const { patch, state } = await encodeSyncdPatch(change, KEY_ID, states.at(-1)!, getKey)
    patches.push({ ...patch, version: { version: state.version } })
    states.push(state)
  }
  return { patches, states }
}

const recordOf = (patch: proto.SyncdPatch | undefined) => patch!.mutations![0]!.record!
const decode = (patches: proto.SyncdPatch[], validateMacs = true, minimum?: number) =>
  decodePatches(NAME, patches, newLTHashState(), getKey, {}, minimum, logger, validateMacs)
const chatsIn = ({ mutationMap }: Awaited<ReturnType<typeof decode>>) =>
  [...mutationMap.values()].map(({ index }) => index[1]).join('')

test('a record has its known index MAC and plaintext', async () => {
  const keys = { ...mutationKeys(Buffer.alloc(32, 7)), indexKey: Buffer.alloc(32, 1) }
  vi.mocked(mutationKeys).mockReturnValueOnce(keys)
  const { patches } = await mutePatches('a@b')
  expect(Buffer.from(recordOf(patches[0]).index!.blob!).toString('hex')).toBe(
    '3d03779d0471131627d650b527512bba171c5dd871866ea3ec54b6447731f359',
  )
  const { mutationMap } = await decode(patches, false)
  expect(mutationMap.get('["mute","a@b"]')?.syncAction).toMatchObject({ padding: Buffer.alloc(0), version: 2 })
})

test("decodes patches to the encoder's state, with one mutation per index: the latest", async () => {
  const { patches, states } = await mutePatches('a', 'b', 'c', 'b')
  const decoded = await decode(patches, true, 1)
  expect(decoded).toMatchObject({ state: states[4], complete: true })
  expect(chatsIn(decoded)).toBe('bc')
  expect(`${decoded.mutationMap.get('["mute","b"]')?.syncAction.value?.muteAction?.muteEndTimestamp}`).toBe('4')
  expect(states[0]).toEqual(newLTHashState())
})

test('a forged patch is skipped, the next one fails the LTHash check, and the remaining ones are skipped', async () => {
  const { patches } = await mutePatches('a', 'b', 'c', 'd')
  patches[1]!.patchMac = Buffer.alloc(32)
  const decoded = await decode(patches)
  expect([chatsIn(decoded), decoded.state.version, decoded.complete]).toEqual(['ac', 3, false])
  expect(warnings()).toEqual([
    'failed to decode patch, skipping',
    'LTHash verification failed, skipping remaining patches',
  ])
})

function flipLastBit(bytes: Uint8Array | null | undefined): void {
  bytes![bytes!.length - 1]! ^= 1
}

test.each<[string, (record: proto.SyncdRecord) => unknown, string | RegExp, string | RegExp]>([
  ['a wrong value MAC is skipped, or read with MAC checks off', record => flipLastBit(record.value?.blob), 'ac', 'abc'],
  [
    'a wrong index MAC fails the decoding, or is read with MAC checks off',
    record => flipLastBit(record.index?.blob),
    /HMAC index verification failed/,
    'abc',
  ],
  [
    'a value shorter than its MAC is skipped, with MAC checks on or off',
    record => Object.assign(record, { value: { blob: Buffer.of(1) } }),
    'ac',
    'ac',
  ],
  ['no key id is skipped, with MAC checks on or off', record => delete record.keyId, 'ac', 'ac'],
  [
    'an unknown key fails the decoding, with MAC checks on or off',
    record => Object.assign(record, { keyId: { id: Buffer.of(9) } }),
    /key "CQ==" to/,
    /key "CQ==" to/,
  ],
  ['no value fails the decoding, with MAC checks on or off', record => delete record.value, /TypeError/, /TypeError/],
])('a record with %s', async (_name, damage, checked, unchecked) => {
  const records = (await mutePatches('a', 'b', 'c')).patches.map(recordOf)
  damage(records[1]!)
  for (const [validateMacs, outcome] of [[true, checked] as const, [false, unchecked] as const]) {
    let read = ''
    const decoding = decodeSyncdMutations(
      records,
      newLTHashState(),
      getKey,
      ({ index }) => (read += index[1]),
      validateMacs,
    )
    if (outcome instanceof RegExp) expect(await decoding.catch(String)).toMatch(outcome)
    else expect([(await decoding).complete, read]).toEqual([outcome === 'abc', outcome])
  }
})

test('decodes a snapshot in several event-loop turns, and returns mutations only above the minimum version', async () => {
  const { patches, states } = await mutePatches(...Array.from({ length: 250 }, (_, number) => `${number}`))
  const { version, snapshotMac: mac, keyId } = patches.at(-1)!
  const snapshot = { version, mac, keyId, records: patches.map(recordOf) }
  const known = await decodeSyncdSnapshot(NAME, snapshot, getKey, 250)
  expect(known).toEqual({ state: states.at(-1), mutationMap: new Map(), complete: true })

  snapshot.records.pop()
  const partial = await decodeSyncdSnapshot(NAME, snapshot, getKey, 249, true, logger)
  expect([partial.mutationMap.size, partial.complete]).toEqual([249, false])
  expect(warnings()).toEqual(['LTHash verification failed on snapshot, continuing with partial state'])
})

test('removing an unknown index changes nothing, even if its MAC reads "toString" in base64', () => {
  const generator = makeLtHashGenerator(newLTHashState())
  const operation = proto.SyncdMutation.SyncdOperation.REMOVE
  generator.mix({ indexMac: Buffer.from('toString', 'base64'), valueMac: Buffer.alloc(32, 1), operation })
  expect(generator.finish()).toEqual({ hash: Buffer.alloc(128), indexValueMap: {} })
})

test.each([undefined, '3', Number.NaN])('resets an invalid stored version to 0: %O', version => {
  expect(ensureLTHashStateVersion({ ...newLTHashState(), version } as LTHashState)).toEqual(newLTHashState())
})

test('reads the patches of a sync reply with and without a "patches" node, of known collections only', async () => {
  const patch = { tag: 'patch', attrs: {}, content: proto.SyncdPatch.encode({ deviceIndex: 1 }).finish() }
  const collection = (attrs: BinaryNode['attrs'], ...content: BinaryNode[]) => ({ tag: 'collection', attrs, content })
  const content = [
    collection({ name: 'regular', version: '12', has_more_patches: 'true' }, patch, { tag: 'patch', attrs: {} }),
    collection({ name: 'regular_low', version: '12' }, { tag: 'patches', attrs: {}, content: [patch] }),
    collection({ name: '__proto__' }, { tag: 'snapshot', attrs: {}, content: Buffer.of(255) }),
  ]
  const read = await extractSyncdPatches({ tag: 'iq', attrs: {}, content: [{ tag: 'sync', attrs: {}, content }] })
  const patches = [{ deviceIndex: 1, version: { version: 13 } }]
  expect([...read]).toMatchObject([
    ['regular', { patches, hasMorePatches: true }],
    ['regular_low', { patches, hasMorePatches: false }],
  ])
})

test('downloading an external blob fails with 413 above the size limit, and closes the stream', async () => {
  const megabyte = Buffer.alloc(2 ** 20)
  const endless = new Readable({ read: () => endless.push(megabyte) })
  vi.mocked(downloadContentFromMessage).mockResolvedValue(endless)
  await expect(downloadExternalBlob({})).rejects.toMatchObject({ output: { statusCode: 413 } })
  expect(endless.destroyed).toBe(true)
})

test('a missing key is worth a retry, a malformed patch is not', async () => {
  const change = chatModificationToAppPatch({ mute: 1 }, 'a')
  const missing = await encodeSyncdPatch(change, 'other', newLTHashState(), getKey).catch(error => error)
  const malformed = await decode([{}]).catch(error => error)
  expect(missing.message).toBe('myAppStateKey ("other") not present')
  expect([missing, malformed].map(isMissingKeyError)).toEqual([true, false])
  expect([missing, malformed].map(error => isAppStateSyncIrrecoverable(error, 1))).toEqual([false, true])
})

test('without an HKDF label, encoding and decoding fail with the name of the missing setting', async () => {
  const { patches } = await mutePatches('a')
  vi.stubEnv('ZODADEZ_APP_STATE_KEYS_LABEL', '')
  const snapshot = { version: { version: 1 }, records: patches.map(recordOf) }
  for (const work of [
    () => mutePatches('a'),
    () => decode(patches),
    () => decodeSyncdSnapshot(NAME, snapshot, getKey),
  ]) {
    await expect(work()).rejects.toThrow('set ZODADEZ_APP_STATE_KEYS_LABEL')
  }
})
