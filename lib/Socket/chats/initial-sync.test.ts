import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { proto } from '../../../ZIZidur'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import { ALL_WA_PATCH_NAMES } from '../../Types/chat'
import type { SocketConfig } from '../../Types/config'
import { delay } from '../../Utils/common/timing'
import { makeSocket } from '../core'
import { logger, type ScriptedCore, scriptedCore } from '../test-core'
import { makeChatsSocket } from './index'
import { resyncAppState } from './resync'

vi.mock('../core')
vi.mock('./resync')

const { INITIAL_BOOTSTRAP, RECENT, FULL, NO_HISTORY } = proto.Message.HistorySyncType
let core: ScriptedCore
/** The events emitted so far. */
let emitted: string[]

beforeEach(() => {
  vi.useFakeTimers()
  vi.mocked(resyncAppState).mockReset().mockResolvedValue()
  core = scriptedCore()
  emitted = []
})
afterEach(() => vi.useRealTimers())

function connect(options: Partial<SocketConfig> = {}) {
  vi.mocked(makeSocket).mockReturnValue(core as never)
  const socket = makeChatsSocket({ ...DEFAULT_CONNECTION_CONFIG, auth: core.authState, logger, ...options })
  core.ev.on('chats.update', () => emitted.push('chats'))
  core.ev.on('messaging-history.status', ({ syncType, status }) => emitted.push(`${RECENT === +syncType} ${status}`))
  return socket
}

/** Ends the offline queue, then emits a chat update, which must stay buffered. */
function deliverBacklog(): void {
  core.ev.emit('connection.update', { receivedPendingNotifications: true })
  core.ev.emit('chats.update', [{ id: 'chat' }])
  expect(emitted).toEqual([])
}

const history = (syncType: proto.Message.HistorySyncType, { progress = 0, fromMe = true } = {}) => ({
  key: { remoteJid: '100@s.whatsapp.net', fromMe, id: 'history' },
  message: { protocolMessage: { historySyncNotification: { syncType, progress } } },
})

test.each<[string, number, Partial<SocketConfig>, number, number]>([
  ['at once on a device that has synced before', 1, {}, 0, 1],
  ['at once when no recent history is wanted', 0, { shouldSyncHistoryMessage: () => false }, 0, 0],
  ['after 20 s when the phone sends no history', 0, {}, 20_000, 1],
])('buffered events are emitted %s', async (_name, counter, options, ms, counterAfter) => {
  core.authState.creds.accountSyncCounter = counter
  connect(options)
  deliverBacklog()
  if (ms) {
    await vi.advanceTimersByTimeAsync(ms - 1)
    expect(emitted).toEqual([])
  }
  await vi.advanceTimersByTimeAsync(1)
  expect(emitted).toEqual(['chats'])
  expect(core.authState.creds.accountSyncCounter).toBe(counterAfter)
  expect(resyncAppState).not.toHaveBeenCalled()
})

test('wanted history starts one sync of all collections, which is tried again until it succeeds', async () => {
  const { upsertMessage, processMessagesWith } = connect()
  const processMessage = vi.fn(async () => {})
  processMessagesWith(processMessage)
  deliverBacklog()

  await upsertMessage(history(RECENT, { fromMe: false }), 'notify')
  expect(processMessage).toHaveBeenLastCalledWith(expect.anything(), { shouldProcessHistoryMsg: false })
  expect(resyncAppState).not.toHaveBeenCalled()

  vi.mocked(resyncAppState).mockRejectedValueOnce(new Error('no answer'))
  await expect(upsertMessage(history(INITIAL_BOOTSTRAP), 'notify')).rejects.toThrow('no answer')
  await vi.advanceTimersByTimeAsync(0)
  expect([emitted, core.authState.creds.accountSyncCounter]).toEqual([['false complete', 'chats'], 0])

  const keys = { protocolMessage: { appStateSyncKeyShare: { keys: [] } } }
  await upsertMessage({ ...history(RECENT), message: keys }, 'notify')
  expect(resyncAppState).toHaveBeenLastCalledWith(expect.anything(), ALL_WA_PATCH_NAMES, true)
  expect(emitted).toEqual(['false complete', 'chats'])
  expect(core.authState.creds.accountSyncCounter).toBe(1)

  await upsertMessage(history(RECENT), 'notify')
  expect(processMessage).toHaveBeenLastCalledWith(expect.anything(), { shouldProcessHistoryMsg: true })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(resyncAppState).toHaveBeenCalledTimes(2)
  expect(core.authState.creds.accountSyncCounter).toBe(1)
})

test('history that came while the process was stopped for longer than the wait still starts the sync', async () => {
  const { upsertMessage } = connect()
  deliverBacklog()
  vi.advanceTimersToNextTimer()
  await upsertMessage(history(RECENT), 'notify')
  expect(resyncAppState).toHaveBeenCalledOnce()
})

test.each([
  ['no history', NO_HISTORY],
  ['history that is not wanted', FULL],
])('the announcement of %s ends the wait without a sync', async (_name, syncType) => {
  const { upsertMessage } = connect()
  deliverBacklog()
  await upsertMessage(history(syncType), 'notify')
  expect(emitted).toEqual(['chats'])
  expect(resyncAppState).not.toHaveBeenCalled()
})

test('the app learns once that recent history is complete, or that it has stopped coming', async () => {
  const paused = connect()
  await paused.upsertMessage(history(RECENT), 'notify')
  await vi.advanceTimersByTimeAsync(100_000)
  await paused.upsertMessage(history(RECENT, { progress: 60 }), 'notify')
  await vi.advanceTimersByTimeAsync(119_999)
  expect(emitted).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  await paused.upsertMessage(history(RECENT, { progress: 100 }), 'notify')
  expect(emitted).toEqual(['true paused'])

  core = scriptedCore()
  emitted = []
  const complete = connect()
  await complete.upsertMessage(history(RECENT), 'notify')
  await complete.upsertMessage(history(RECENT, { progress: 100 }), 'notify')
  await vi.advanceTimersByTimeAsync(120_000)
  expect(emitted).toEqual(['true complete'])
})

test('collections that wait for a key are fetched when it comes', async () => {
  const { resyncAppState: resync } = connect()
  vi.mocked(resyncAppState).mockImplementationOnce(async ({ blockedCollections }) => {
    blockedCollections.add('regular').add('regular_low')
  })
  await resync(['regular', 'regular_low', 'regular_high'], false)
  core.ev.emit('creds.update', { myAppStateKeyId: 'key' })
  core.ev.emit('creds.update', { myAppStateKeyId: 'key' })
  expect(resyncAppState).toHaveBeenCalledTimes(2)
  expect(resyncAppState).toHaveBeenLastCalledWith(expect.anything(), ['regular', 'regular_low'], false)
})

test('a collection that lacks its key is still fetched after a credentials update during the initial sync', async () => {
  const { upsertMessage } = connect()
  deliverBacklog()
  vi.mocked(resyncAppState).mockImplementationOnce(async ({ blockedCollections }) => {
    blockedCollections.add('regular')
    core.ev.emit('creds.update', { ...core.authState.creds, myAppStateKeyId: 'old' })
  })
  await upsertMessage(history(RECENT), 'notify')
  core.ev.emit('creds.update', { myAppStateKeyId: 'new' })
  expect(resyncAppState).toHaveBeenLastCalledWith(expect.anything(), ['regular'], false)
})

test.each(['succeeds', 'fails'])('events stay buffered until the processing of slow history %s', async outcome => {
  const { upsertMessage, processMessagesWith } = connect()
  processMessagesWith(async () => {
    await delay(1000)
    if (outcome === 'fails') throw new Error('no such file')
  })
  deliverBacklog()
  upsertMessage(history(RECENT), 'notify').catch(() => {})
  await vi.advanceTimersByTimeAsync(999)
  expect([emitted, core.authState.creds.accountSyncCounter]).toEqual([[], 0])
  await vi.advanceTimersByTimeAsync(1)
  expect([emitted, core.authState.creds.accountSyncCounter]).toEqual([['chats'], 1])
})

test('no timer outlives the socket', async () => {
  const { upsertMessage } = connect()
  await upsertMessage(history(RECENT), 'notify')
  deliverBacklog()
  await core.end()
  await upsertMessage(history(RECENT), 'notify')
  core.ev.destroy()
  expect(vi.getTimerCount()).toBe(0)
})
