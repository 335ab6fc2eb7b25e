import { setTimeout as sleep } from 'node:timers/promises'
import { pino } from 'pino'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { seededRandom } from '../../../dev/random'
import { type Account, type Service, startService } from '../../../dev/service'
import { type Change, valueMacOf } from '../../../dev/service/app-state/collection'
import { proto } from '../../../ZIZidur'
import type { AuthState } from '../../Types/auth'
import { ALL_WA_PATCH_NAMES, type Chat, type CollectionName } from '../../Types/chat'
import type { SocketOptions } from '../../Types/config'
import type { ZodadezEvent, ZodadezEventMap } from '../../Types/events'
import { newLTHashState } from '../../Utils/chat-utils'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { WASocket } from '../index'
import { linkHost, newAuth } from '../sending/test-host'

const SYNC = 'w:sync:app:state/sync'
const CHECKED = { appStateMacVerification: { patch: true, snapshot: true } }

let service: Service
let host: Account
let guest: Account
let phone: Account['appState']
let auth: AuthState
let socket: WASocket
/** Messages logged at warn or above. The happy path logs none; an engine bug would show up here as "giving up". */
let warnings: string[]

beforeEach(async () => {
  service = await startService({ mediaHosts: 1 })
  for (const [name, value] of Object.entries(service.environment)) vi.stubEnv(name, value)
  host = service.addAccount({ phone: '4917000001' })
  guest = service.addAccount({ phone: '4917000002' })
  phone = host.appState
  auth = newAuth()
  warnings = []
})
afterEach(async () => {
  await socket.end()
  await service.stop()
  expect(service.complaints).toEqual([])
})

/** Connects a device that has the phone's key. */
async function connect(options: Partial<SocketOptions> = {}, { isNew = false } = {}): Promise<void> {
  const start = await linkHost(service, host, auth)
  Object.assign(auth.creds, { accountSyncCounter: isNew ? 0 : 1, me: { ...auth.creds.me, name: 'Host' } })
  const logger = pino({ level: 'warn' }, { write: line => warnings.push(JSON.parse(line).msg) })
  socket = await start({ logger, ...options })
  await shareKeys()
}

async function shareKeys(): Promise<void> {
  const before = auth.creds.myAppStateKeyId
  await phone.shareKeys()
  await eventually(() => expect(auth.creds.myAppStateKeyId).not.toBe(before))
}

/** Returns a getter for all payloads of an event so far, flushing the buffer first. */
function record<E extends ZodadezEvent>(event: E) {
  const payloads: ZodadezEventMap[E][] = []
  socket.ev.on(event, payload => payloads.push(payload))
  return () => {
    socket.ev.flush()
    return payloads.flat()
  }
}

const rowOf = async (name: CollectionName) => (await auth.keys.get('app-state-sync-version', [name]))[name]

async function expectInSync(name: CollectionName): Promise<void> {
  const { version, hash, records } = phone.collections[name]
  const indexValueMap = Object.fromEntries([...records].map(([id, record]) => [id, { valueMac: valueMacOf(record) }]))
  expect((await rowOf(name)) ?? newLTHashState()).toEqual({ version, hash, indexValueMap })
}

const collectionsOf = (request?: BinaryNode) => getBinaryNodeChildren(getBinaryNodeChild(request, 'sync'), 'collection')
const isPatch = (request?: BinaryNode) => collectionsOf(request).some(node => getBinaryNodeChild(node, 'patch'))

/** The sync IQs so far, each as its first collection's version: "5", "5 snapshot" or "5 patch". */
const requests = () =>
  service.received(SYNC).map(request => {
    const { version, return_snapshot } = collectionsOf(request)[0]!.attrs
    return `${version}${return_snapshot === 'true' ? ' snapshot' : ''}${isPatch(request) ? ' patch' : ''}`
  })

const jidOf = (number: number) => `${number}@s.whatsapp.net`
const mute = (number: number, more?: Partial<Change>): Change => ({
  index: ['mute', jidOf(number)],
  value: { muteAction: { muted: true, muteEndTimestamp: number } },
  ...more,
})
const muted = (...numbers: number[]) => numbers.map(number => ({ id: jidOf(number), muteEndTime: number }))
const quietly = (changes: Change[], asBlob = false) => phone.change('regular_high', changes, { quietly: true, asBlob })
const resync = () => socket.resyncAppState(['regular_high'], false)

async function invite(): Promise<void> {
  const count = guest.read.length
  await socket.sendMessage(guest.pn, { text: 'Come!' })
  await guest.untilRead(count + 1)
}

test('phone and engine make random changes, and end with the same versions, hashes and records', async () => {
  const random = seededRandom()
  for (const collection of Object.values(phone.collections)) Object.assign(collection, { pageSize: 2, snapshotLag: 3 })
  const byPhone = (quietly: boolean) => {
    const changes = Array.from({ length: 1 + random.below(3) }, (): Change => {
      const value = { contactAction: { fullName: `Name ${random.below(1000)}` } }
      return { index: ['contact', jidOf(random.below(6))], value, remove: random.below(4) === 0 }
    })
    const options = { quietly, asBlob: random.below(4) === 0 }
    if (random.below(2)) phone.change('critical_unblock_low', changes, options)
    else phone.change(random.pick(ALL_WA_PATCH_NAMES), [mute(1 + random.below(6))], options)
  }
  const byEngine = [
    (jid: string) => socket.addOrEditContact(jid, { fullName: 'Dan' }),
    (jid: string) => socket.removeContact(jid),
    (jid: string) => socket.chatModify({ mute: random.below(2) }, jid),
    (jid: string) => socket.chatModify({ pin: true }, jid),
    (jid: string) => socket.addChatLabel(jid, '1'),
    (jid: string) => socket.updateProfileName(jid),
  ]
  for (let step = 0; step < 30; step++) byPhone(true)
  await connect(CHECKED)
  for (let step = 0; step < 60; step++) {
    const change = () => random.pick(byEngine)(jidOf(random.below(6)))
    if (random.below(2)) byPhone(random.below(2) === 0)
    else await Promise.all([change(), change()])
  }

  await socket.resyncAppState(ALL_WA_PATCH_NAMES, false)
  for (const name of ALL_WA_PATCH_NAMES) await expectInSync(name)
  expect(warnings).toEqual([])
})

test('the phone can read our changes, and each is emitted here once, like a change by the phone', async () => {
  await connect()
  const [contacts, labels, settings] = [record('contacts.upsert'), record('labels.edit'), record('settings.update')]
  await socket.addOrEditContact('1@lid', { fullName: 'Dan' })
  await socket.addOrEditContact('2@lid', { fullName: 'Noa' })
  await socket.removeContact('2@lid')
  await socket.updateProfileName('Anna')
  await socket.star('1@lid', [{ id: 'M', fromMe: true }], true)
  await socket.addLabel('', { id: '7', name: 'Invited' })
  await socket.addChatLabel('1@lid', '7')
  await socket.removeChatLabel('2@lid', '7')
  await socket.addMessageLabel('1@lid', 'M', '7')
  await socket.removeMessageLabel('1@lid', 'N', '7')
  await socket.addOrEditQuickReply({ shortcut: 'hi', timestamp: '5' })
  await socket.removeQuickReply('6')
  await socket.updateDisableLinkPreviewsPrivacy(true)
  await socket.resyncAppState(ALL_WA_PATCH_NAMES, false)

  const read = Object.values(phone.collections).flatMap(collection => [...collection.read()])
  expect(read.map(([index, { value }]) => [JSON.parse(index).join(' '), value])).toMatchObject([
    ['setting_pushName', { pushNameSetting: { name: 'Anna' } }],
    ['contact 1@lid', { contactAction: { fullName: 'Dan' } }],
    ['star 1@lid M 1 0', { starAction: { starred: true } }],
    ['label_edit 7', { labelEditAction: { name: 'Invited' } }],
    ['label_jid 7 1@lid', { labelAssociationAction: { labeled: true } }],
    ['label_jid 7 2@lid', { labelAssociationAction: { labeled: false } }],
    ['label_message 7 1@lid M 0 0', { labelAssociationAction: { labeled: true } }],
    ['label_message 7 1@lid N 0 0', { labelAssociationAction: { labeled: false } }],
    ['quick_reply 5', { quickReplyAction: { shortcut: 'hi', deleted: false } }],
    ['quick_reply 6', { quickReplyAction: { deleted: true } }],
    ['setting_disableLinkPreviews', { privacySettingDisableLinkPreviewsAction: { isPreviewsDisabled: true } }],
  ])
  expect(contacts()[0]).toEqual({ id: '1@lid', name: 'Dan', lid: undefined })
  expect([labels().length, settings().length, auth.creds.me?.name]).toEqual([1, 1, 'Anna'])
  expect(warnings).toEqual([])
})

test('a change on the phone is fetched page by page, and each record is emitted with its latest value', async () => {
  await connect()
  const labels = record('labels.edit')
  const label = (id: string, name: string) => [{ index: ['label_edit', id], value: { labelEditAction: { name } } }]
  phone.change('regular', label('1', 'old'))
  await eventually(() => expect(labels()).toHaveLength(1))

  phone.collections.regular.pageSize = 2
  for (const change of [label('2', 'first'), label('3', 'other')]) phone.change('regular', change, { quietly: true })
  host.notify({ from: 's.whatsapp.net', type: 'server_sync' }, [{ tag: 'collection', attrs: { name: '../creds' } }])
  phone.change('regular', label('2', 'latest'))
  await eventually(() => expect(labels()).toMatchObject([{ name: 'old' }, { name: 'latest' }, { name: 'other' }]))
  expect(requests()).toEqual(['0 snapshot', '1', '3'])
  expect(warnings).toEqual([])
})

test('a live change on the phone is emitted, keeps the other account settings, and is acked', async () => {
  await connect()
  const updates = record('chats.update')
  const defaultDisappearingMode = { ephemeralExpiration: 7 }
  auth.creds.accountSettings = { unarchiveChats: false, defaultDisappearingMode }
  const setting = { index: ['setting_unarchiveChats'], value: { unarchiveChatsSetting: { unarchiveChats: true } } }
  phone.change('regular_high', [mute(1), setting])
  await eventually(() => expect(service.received('ack').map(ack => ack?.attrs.type)).toContain('server_sync'))
  expect(updates()).toEqual(muted(1))
  expect(auth.creds.accountSettings).toEqual({ unarchiveChats: true, defaultDisappearingMode })
})

test.each([
  ['a resync', resync, muted(1)],
  ['our own patch', () => socket.chatModify({ mute: 2 }, jidOf(2)), muted(1, 2)],
  ['the resync before our own patch', () => socket.chatModify({ mute: 2 }, jidOf(2)).catch(() => {}), muted(1)],
])('changes are still emitted when the socket ends during the commit of %s', async (_, work, expected) => {
  await connect()
  const updates = record('chats.update')
  quietly([mute(1)])
  const { get, set } = auth.keys
  let ending: Promise<void> | undefined
  auth.keys.set = async data => {
    if (data['app-state-sync-version']?.regular_high?.version === expected.length) {
      ending = socket.end()
      auth.keys.get = (...row) => sleep(20).then(() => get(...row))
      await sleep(100)
    }
    await set(data)
  }
  await work()
  await ending
  expect(updates()).toEqual(expected)
  await expectInSync('regular_high')
})

test('without HKDF labels in the settings nothing is synced; without them or an app-state key a change rejects', async () => {
  vi.stubEnv('ZODADEZ_APP_STATE_HASH_LABEL', '')
  await connect()
  await resync()
  await expect(socket.updateProfileName('Anna')).rejects.toThrow('ZODADEZ_APP_STATE_HASH_LABEL')
  delete auth.creds.myAppStateKeyId
  const noKey = { message: 'App state key not present!', output: { statusCode: 400 } }
  await expect(socket.updateProfileName('Anna')).rejects.toMatchObject(noKey)
  expect(requests()).toEqual([])
})

describe('a service that misbehaves', () => {
  let updates: () => unknown[]
  /** The device is at version 1, and the phone at version 2 unless a test adds more. */
  async function fallBehind(options?: Partial<SocketOptions>, asBlob = false): Promise<void> {
    await connect(options)
    quietly([mute(1)])
    await resync()
    socket.ev.flush()
    updates = record('chats.update')
    quietly([mute(2)], asBlob)
  }

  test.each([
    ['has an error', 'refuse'],
    ['is missing', 'omit'],
    ['makes no progress', 'stall'],
  ] as const)('a collection that %s in the replies is fetched twice, and no change is sent', async (_name, fault) => {
    await fallBehind()
    phone.collections.regular_high.fault = fault
    phone.change('regular', [mute(3)], { quietly: true })
    await socket.resyncAppState(['regular_high', 'regular'], false)
    await expect(socket.chatModify({ mute: 1 }, jidOf(4))).rejects.toThrow()
    expect(requests().slice(1)).toEqual(['1', '1 snapshot', '1', '1 snapshot'])
    expect(warnings[0]).toBe('failed to sync regular_high from v1, giving up')
    expect(updates()).toEqual(muted(3))
    await invite()

    phone.collections.regular_high.fault = undefined
    await resync()
    await expectInSync('regular_high')
  })

  test.each([
    ['off', {}],
    ['on', CHECKED],
  ])('a damaged patch is replaced by a snapshot, with the MAC checks %s', async (_name, options) => {
    await fallBehind(options)
    quietly([mute(3, { damaged: 'in its patch' })])
    await resync()
    expect(requests().slice(1)).toEqual(['1', '1 snapshot'])
    expect(updates()).toEqual(muted(1, 2, 3))
    await expectInSync('regular_high')
    await invite()
  })

  test.each([
    ['accepted with the MAC checks off', {}, ['1']],
    ['replaced by a snapshot with the MAC checks on', CHECKED, ['1', '1 snapshot']],
  ])('a patch with a wrong MAC is %s', async (_name, options, expected) => {
    await fallBehind(options)
    // The service's own copy of the MAC
    phone.collections.regular_high.patchesAfter(1)[0]!.patch.patchMac!.fill(0)
    await resync()
    expect(requests().slice(1)).toEqual(expected)
    await expectInSync('regular_high')
  })

  test.each([
    ['accepted with the MAC checks off', {}, []],
    [
      'accepted with a warning with the MAC checks on',
      CHECKED,
      ['LTHash verification failed on snapshot, continuing with partial state'],
    ],
  ])('a snapshot with a wrong MAC is %s', async (_name, options, expected) => {
    await connect(options)
    quietly([mute(1)])
    phone.collections.regular_high.snapshot()!.snapshot.mac!.fill(0)
    await resync()
    expect(warnings).toEqual(expected)
  })

  describe('a forced snapshot that is older than the stored state', () => {
    /** The device is at version 4 and the snapshot at 1, with one patch a page. The test adds version 5. */
    beforeEach(async () => {
      await fallBehind()
      quietly([mute(3)])
      quietly([mute(4)])
      await resync()
      socket.ev.flush()
      updates = record('chats.update')
      Object.assign(phone.collections.regular_high, { pageSize: 1, snapshotLag: 4 })
    })

    test('is brought up to date with the patches after it, and only new changes are emitted', async () => {
      quietly([mute(5)], true)
      const broken = vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('fetch failed'))
      onTestFinished(() => broken.mockRestore())
      await resync()
      expect(updates()).toEqual(muted(5))
      await expectInSync('regular_high')
    })

    test.each([
      ['lacks a key', 'parked'],
      ['has a damaged patch', 'given up'],
    ])('does not roll back a collection that %s', async (_name, outcome) => {
      phone.collections.regular_high.pageSize = 2
      if (outcome === 'parked') phone.rotateKey()
      quietly([mute(5, outcome === 'parked' ? {} : { damaged: 'in its patch' })])
      const before = await rowOf('regular_high')
      await resync()
      expect([await rowOf('regular_high'), updates()]).toEqual([before, []])
      if (outcome !== 'parked') return
      await shareKeys()
      await eventually(() => expect(updates()).toEqual(muted(5)))
    })
  })

  test('patches with a gap are neither stored nor emitted', async () => {
    await fallBehind()
    quietly([mute(3, { damaged: 'in its patch' })])
    phone.collections.regular_high.snapshotLag = 2
    await resync()
    expect([(await rowOf('regular_high'))?.version, updates()]).toEqual([1, []])
  })

  test('a snapshot with some unreadable records is stored, one with no readable record is not', async () => {
    await connect()
    updates = record('chats.update')
    quietly([mute(1, { damaged: 'everywhere' })])
    await resync()
    expect(await rowOf('regular_high')).toBeUndefined()
    quietly([mute(2)])
    await resync()
    expect([(await rowOf('regular_high'))?.version, updates()]).toEqual([2, muted(2)])
  })

  test('a missing key parks the collection until it comes, even if that is during the resync', async () => {
    await fallBehind()
    phone.rotateKey()
    quietly([mute(3)])
    await expect(socket.chatModify({ mute: 1 }, jidOf(4))).rejects.toThrow('failed to find key')
    expect(warnings[0]).toBe('regular_high blocked on missing key from v1, parking after 2 attempts')
    await shareKeys()
    await eventually(() => expect(updates()).toEqual(muted(2, 3)))

    phone.rotateKey()
    quietly([mute(5)])
    // The key has been found missing, and the snapshot for the second attempt is slow to come
    const { fetch } = globalThis
    const slow = vi.spyOn(globalThis, 'fetch').mockImplementationOnce(async (...request) => {
      const arrived = new Promise(resolve => socket.ws.once('CB:message', resolve))
      await phone.shareKeys()
      await arrived
      await sleep(100)
      return fetch(...request)
    })
    onTestFinished(() => slow.mockRestore())
    await resync()
    await eventually(() => expect(updates()).toEqual(muted(2, 3, 5)))
    await expectInSync('regular_high')
    await invite()
  })

  test('a patch whose blob fails to download is fetched again', async () => {
    await fallBehind({}, true)
    const broken = vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('fetch failed'))
    onTestFinished(() => broken.mockRestore())
    await resync()
    await expectInSync('regular_high')
    expect(warnings).toEqual([])
  })

  test('a snapshot that fails to come fails the whole resync: nothing of it is stored or emitted', async () => {
    await fallBehind({}, true)
    phone.collections.regular_high.fault = 'lose blobs'
    phone.change('regular', [mute(3)], { quietly: true })
    const both = socket.resyncAppState(['regular', 'regular_high'], false)
    await expect(both).rejects.toMatchObject({ output: { statusCode: 404 } })
    expect([await rowOf('regular'), updates()]).toEqual([undefined, []])
    await invite()
  })

  test.each(['reply', 'blob'])('a resync waiting for its %s delays no message and ends with the socket', async what => {
    await fallBehind({ defaultQueryTimeoutMs: 0 }, true)
    const mediaHost = service.media.hosts[0]!
    mediaHost.fault = 'stall'
    if (what === 'reply') service.silence(SYNC)
    const waiting = resync().catch(error => error)
    await eventually(() => expect(what === 'reply' ? requests() : mediaHost.requests).toHaveLength(2))
    await invite()
    await socket.end()
    expect(await waiting).toMatchObject({ output: { statusCode: 428 } })
  })

  async function expectOnlyFetched(version: number): Promise<void> {
    expect((await rowOf('regular_high'))?.version).toBe(version)
    expect(updates()).not.toContainEqual(muted(4)[0])
    await invite()
  }

  test.each([
    ['resync', SYNC, 2],
    ['patch', isPatch, 3],
  ])('a change rejects with 408 when the service does not answer the %s', async (_name, which, count) => {
    await fallBehind()
    service.silence(which)
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const change = socket.chatModify({ mute: 4 }, jidOf(4)).catch(error => error)
    await service.untilReceived(SYNC, count)
    vi.advanceTimersByTime(60_000).useRealTimers()
    expect(await change).toMatchObject({ output: { statusCode: 408 } })
    await expectOnlyFetched(count - 1)
  })

  test('our change rejects on a conflict with one from the phone, whose changes are emitted once', async () => {
    await fallBehind()
    // Not a fault: only a hook between the patch's arrival and its handling
    service.silence(request => {
      if (isPatch(request)) quietly([mute(3)])
      return false
    })
    await expect(socket.chatModify({ mute: 4 }, jidOf(4))).rejects.toMatchObject({ message: 'conflict', data: 409 })
    expect(updates()).toEqual(muted(2))
    await resync()
    expect(updates()).toEqual(muted(2, 3))
    await expectOnlyFetched(3)
  })
})

test('listeners run outside the transaction; neither a throwing one nor an invalid index stops later records', async () => {
  await connect()
  const inTransaction: boolean[] = []
  socket.ev.on('labels.edit', () => {
    inTransaction.push(socket.authState.keys.isInTransaction())
    throw new Error('a listener with a fault')
  })
  const updates = record('chats.update')
  quietly([{ index: ['label_edit', '1'], value: { labelEditAction: {} } }, mute(1, { index: null }), mute(2)])
  await socket.chatModify({ mute: 3 }, jidOf(3))
  expect([inTransaction, updates()]).toEqual([[false], muted(2, 3)])
})

test("storing the LIDs of synced contacts delays no invitation, and the socket's end waits for it", async () => {
  await connect()
  const contacts = Array.from({ length: 200 }, (_, number) => ({
    index: ['contact', jidOf(number + 1)],
    value: { contactAction: { lidJid: `${number + 1}@lid` } },
  }))
  phone.change('critical_unblock_low', contacts, { quietly: true })
  const { set } = auth.keys
  auth.keys.set = async data => {
    if (data['lid-mapping']) await sleep(5)
    await set(data)
  }
  const users = contacts.map((_, number) => `${number + 1}`)
  const stored = async () => Object.values(await auth.keys.get('lid-mapping', users)).filter(Boolean)
  await socket.resyncAppState(['critical_unblock_low'], false)
  await socket.signalRepository.lidMapping.getLIDForPN(guest.pn)
  expect((await stored()).length).toBeLessThan(users.length)
  await eventually(async () => expect((await stored()).length).toBeGreaterThan(10))
  await socket.end()
  expect(await stored()).toEqual(users)
})

test('a retry receipt in the offline backlog does not wait for the resync before it', async () => {
  const start = await linkHost(service, host, auth)
  socket = await start()
  await invite()
  await socket.end()

  service.silence(SYNC)
  phone.change('regular_high', [mute(1)])
  host.notify({ from: guest.pn, type: 'picture' })
  guest.askAgain(guest.read[0]!)
  socket = await start({ defaultQueryTimeoutMs: 0, getMessage: async () => ({ conversation: 'Come!' }) })
  await guest.untilRead(2)
  // Unacked, the change is announced again on the next connection
  expect(service.received('ack').map(ack => ack?.attrs.type)).not.toContain('server_sync')
})

test.each(['none', 'before the settings', 'before the history'])(
  'chats from the initial sync get their settings (early flush of the event buffer: %s)',
  async earlyFlush => {
    const id = guest.pn
    const old = { messageRange: { lastMessageTimestamp: 10 } }
    phone.change('regular_high', [{ index: ['mute', id], value: { muteAction: { muted: true, muteEndTimestamp: 7 } } }])
    phone.change('regular_low', [
      { index: ['archive', id], value: { archiveChatAction: { archived: true, ...old } } },
      { index: ['pin_v1', id], value: { pinAction: { pinned: true }, timestamp: 8 } },
      { index: ['markChatAsRead', id], value: { markChatAsReadAction: { read: false, ...old } } },
    ])
    await connect(CHECKED, { isNew: true })
    const chat: Chat = {}
    socket.ev.on('messaging-history.set', ({ chats }) => Object.assign(chat, ...chats))
    socket.ev.on('chats.update', updates => Object.assign(chat, ...updates))

    const message = { key: { remoteJid: id, id: 'M' }, messageTimestamp: 20, message: { conversation: 'Yes' } }
    const syncType = proto.HistorySync.HistorySyncType.INITIAL_BOOTSTRAP
    const history = service.packHistory(
      { syncType, conversations: [{ id, messages: [{ message }] }] },
      { asFile: true },
    )
    // One side's download is slow, and meanwhile another stanza may flush the buffer
    const { fetch } = globalThis
    const slow = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
      const isHistory = `${url}`.endsWith(history.historySyncNotification!.directPath!)
      if (isHistory !== (earlyFlush === 'before the settings')) {
        await sleep(300)
        if (earlyFlush !== 'none') socket.ev.flush()
      }
      return fetch(url, init)
    })
    onTestFinished(() => slow.mockRestore())
    await host.write(host, { protocolMessage: history }, { category: 'peer' })

    await eventually(() => expect(auth.creds.accountSyncCounter).toBe(1))
    expect(chat).toMatchObject({ id, archived: true, pinned: 8, muteEndTime: 7 })
    // The chat has had a message since it was marked
    expect(chat.unreadCount).toBeUndefined()
    expect(warnings).toEqual([])
  },
)

test('history that comes after the initial sync has failed is not held back', async () => {
  const start = await linkHost(service, host, auth)
  auth.creds.accountSyncCounter = 0
  service.refuse(SYNC, 500)
  const syncType = proto.HistorySync.HistorySyncType.INITIAL_BOOTSTRAP
  const history = service.packHistory({ syncType, conversations: [{ id: guest.pn }] }, { asFile: true })
  service.media.hosts[0]!.slowUntil = service.untilReceived(SYNC).then(() => sleep(100))
  const errors: string[] = []
  const logger = pino({ level: 'warn' }, { write: line => errors.push(JSON.parse(line).msg) })
  socket = await start({ logger })
  const delivered = new Promise(resolve => socket.ev.on('messaging-history.set', resolve))
  await host.write(host, { protocolMessage: history }, { category: 'peer' })
  expect(await delivered).toMatchObject({ chats: [{ id: guest.pn }] })
  expect(errors).toContain('error in handling message')
  expect(errors).not.toContain('Buffer timeout reached, auto-flushing')
})

test("a request for a chat's older messages reaches the phone", async () => {
  await connect()
  const count = host.read.length
  const oldest = { remoteJid: guest.pn, id: 'M', fromMe: true }
  const id = await socket.fetchMessageHistory(50, oldest, 1_700_000_000_123)
  const { message, ...received } = (await host.untilRead(count + 1))[count]!
  expect(received).toMatchObject({ id, device: 0 })
  expect(proto.Message.toObject(message, { longs: Number, enums: String })).toEqual({
    protocolMessage: {
      type: 'PEER_DATA_OPERATION_REQUEST_MESSAGE',
      peerDataOperationRequestMessage: {
        peerDataOperationRequestType: 'HISTORY_SYNC_ON_DEMAND',
        historySyncOnDemandRequest: {
          chatJid: guest.pn,
          oldestMsgId: 'M',
          oldestMsgFromMe: true,
          onDemandMsgCount: 50,
          oldestMsgTimestampMs: 1_700_000_000_123,
        },
      },
    },
  })
})
