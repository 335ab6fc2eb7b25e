import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest'
import { seededRandom } from '../../../dev/random'
import { type Service, startService } from '../../../dev/service'
import { proto } from '../../../ZIZidur'
import { WAMessageStubType } from '../../Types/message'
import { makeEventBuffer } from '../records/event-buffer'
import { downloadHistory, processHistoryMessage } from './history'
import { processMessage } from './process-message'
import { scriptedContext } from './test-context'

const random = seededRandom()

const { RECENT, PUSH_NAME, NON_BLOCKING_DATA, ON_DEMAND } = proto.HistorySync.HistorySyncType

let service: Service
beforeAll(async () => {
  service = await startService()
  vi.stubEnv('ZODADEZ_MEDIA_HOST', service.media.hosts[0]!.hostname)
})
afterAll(() => service.stop())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const stored = (chat: string, id: number, fromMe: boolean, more: proto.WebMessageInfo = {}) => ({
  message: {
    key: { remoteJid: chat, id: `${id}`, fromMe },
    messageTimestamp: 1000 + id,
    message: { conversation: `Message ${id}` },
    ...more,
  },
})

it('extracts the chats, messages, contacts and LID mappings of a history', () => {
  const receipt = (userJid: string) => ({ userReceipt: [{ userJid }] })
  const business = {
    messageStubType: WAMessageStubType.BIZ_PRIVACY_MODE_TO_FB,
    messageStubParameters: ['Bakery'],
    message: undefined,
  }
  const conversations: proto.Conversation[] = [
    {
      id: '1@lid',
      displayName: '',
      name: 'Ann',
      accountLid: '1@lid',
      messages: [
        {},
        { message: {} },
        stored('1@lid', 1, true, receipt('10@s.whatsapp.net')),
        stored('1@lid', 2, false),
      ],
    },
    { id: '2@lid', pnJid: '20@s.whatsapp.net', username: 'bob' },
    { id: '30@s.whatsapp.net', lidJid: '3@lid', messages: [stored('30@s.whatsapp.net', 3, false, business)] },
    { id: '4@lid', messages: [stored('4@lid', 4, true, receipt('5@lid'))] },
    { messages: [stored('6@lid', 5, true)] },
  ]
  const phoneNumberToLidMappings = [{ lidJid: '7@lid', pnJid: '70@s.whatsapp.net' }, { pnJid: '80@s.whatsapp.net' }]
  const pushnames = [{ id: '9@lid', pushname: '' }, {}]
  const process = (syncType: number) =>
    processHistoryMessage({
      syncType,
      conversations: structuredClone(conversations),
      phoneNumberToLidMappings,
      pushnames,
    })

  const history = process(RECENT)
  expect(history.messages.map(({ key }) => key.id)).toEqual(['1', '2', '3', '4'])
  expect(history.chats).toMatchObject([
    { id: '1@lid', messages: [{ message: { key: { id: '1' } } }], lastMessageRecvTimestamp: 1002 },
    { id: '2@lid' },
    { id: '30@s.whatsapp.net', lastMessageRecvTimestamp: 1003 },
    { id: '4@lid' },
  ])
  expect(history.chats[1]).not.toHaveProperty('messages')
  expect(history.contacts).toEqual([
    { id: '1@lid', name: 'Ann', lid: '1@lid' },
    { id: '2@lid', name: 'bob', username: 'bob', phoneNumber: '20@s.whatsapp.net' },
    { id: '30@s.whatsapp.net', lid: '3@lid' },
    { id: '30@s.whatsapp.net', verifiedName: 'Bakery' },
    { id: '4@lid' },
  ])
  const mapping = { lid: '7@lid', pn: '70@s.whatsapp.net' }
  expect(history.lidPnMappings).toEqual([
    mapping,
    { lid: '1@lid', pn: '10@s.whatsapp.net' },
    { lid: '2@lid', pn: '20@s.whatsapp.net' },
    { lid: '3@lid', pn: '30@s.whatsapp.net' },
  ])

  const nothing = { chats: [], messages: [], contacts: [], lidPnMappings: [mapping] }
  expect(process(PUSH_NAME)).toMatchObject({ ...nothing, contacts: [{ id: '9@lid', notify: '' }] })
  expect(process(NON_BLOCKING_DATA)).toMatchObject(nothing)
})

/** The history events that a device emits for these chunks, and what it stores. */
async function receive(pieces: { conversations: proto.Conversation[]; asFile: boolean }[], syncType = RECENT) {
  const { context, creds, rows, lidUpdates } = scriptedContext()
  const ev = makeEventBuffer(context.logger)
  ev.on('creds.update', update => Object.assign(creds, update))
  const histories: unknown[] = []
  ev.on('messaging-history.set', history => histories.push(history))
  ev.buffer()
  for (const { conversations, asFile } of pieces) {
    const message = { protocolMessage: service.packHistory({ syncType, conversations }, { asFile }) }
    const key = { remoteJid: '100@s.whatsapp.net', fromMe: true, id: 'history' }
    await processMessage({ key, message, messageTimestamp: 1 }, { ...context, ev })
  }
  ev.flush()
  return { histories, rows, lidUpdates, recorded: creds.processedHistoryMessages.length }
}

it('emits the same events however the history is split into chunks, inline or as files', async () => {
  const conversations = Array.from({ length: 12 }, (_, chat): proto.Conversation => {
    const id = chat % 2 ? `${chat}@lid` : `${chat}00@s.whatsapp.net`
    const messages = Array.from({ length: chat * 7 }, (_, index) => stored(id, index, index % 3 === 0))
    return { id, messages, pnJid: `${chat}00@s.whatsapp.net`, tcToken: Buffer.from([chat]), tcTokenTimestamp: chat }
  })
  const whole = await receive([{ conversations, asFile: false }])
  expect(whole).toMatchObject({ histories: [{ isLatest: true, chats: { length: 12 }, messages: { length: 462 } }] })
  expect(whole.rows.get('tctoken 2000@lid')).toMatchObject({ token: Buffer.from([2]), timestamp: '2' })

  for (let run = 0; run < 20; run++) {
    const pieces = []
    for (let start = 0, end = 0; start < conversations.length; start = end) {
      end = start + 1 + random.below(6)
      pieces.push({ conversations: conversations.slice(start, end), asFile: random.fraction() < 0.5 })
    }
    const plan = pieces.map(({ conversations, asFile }) => `${conversations.length} ${asFile ? 'as file' : 'inline'}`)
    expect(await receive(pieces), plan.join(', ')).toEqual({ ...whole, recorded: pieces.length })
  }

  const onDemand = await receive([{ conversations, asFile: true }], ON_DEMAND)
  expect(onDemand).toMatchObject({ histories: [{ isLatest: false }], recorded: 0 })
})

it('keeps a newer trusted-contact token when a later chunk has an older one', async () => {
  const chunkWithToken = (time: number) => ({
    conversations: [{ id: '1@lid', tcToken: Buffer.of(time), tcTokenTimestamp: time }],
    asFile: false,
  })
  const { rows } = await receive([1, 3, 2].map(chunkWithToken))
  expect(rows.get('tctoken 1@lid')).toMatchObject({ token: Buffer.of(3), timestamp: '3' })
})

/** Stubs `fetch` to serve these chunks at intervals and never end. Returns a check for whether it was aborted. */
function serve(pieces: Uint8Array[], seconds = 0): () => boolean | undefined {
  let request: AbortSignal | undefined
  const fetch = async (_url: unknown, { signal }: { signal: AbortSignal }) => {
    request = signal
    const body = new ReadableStream({
      start(controller) {
        const timers = pieces.map((piece, index) => setTimeout(() => controller.enqueue(piece), index * seconds * 1000))
        signal.addEventListener('abort', () => {
          for (const timer of timers) clearTimeout(timer)
          controller.error(signal.reason)
        })
      },
    })
    return new Response(body)
  }
  vi.stubGlobal('fetch', fetch)
  return () => request?.aborted
}

it('aborts a history download that stalls, is too large or too slow, or whose socket ends', async () => {
  const publish = (conversation: proto.Conversation) => {
    const { historySyncNotification } = service.packHistory({ conversations: [conversation] }, { asFile: true })
    return { notification: historySyncNotification!, file: service.files.get(historySyncNotification!.directPath!)! }
  }
  const good = publish({ id: '1@lid' })
  const large = publish({ id: '1@lid', tcToken: Buffer.alloc(65 * 1024 * 1024) })
  const bytes = Array.from(good.file, byte => Buffer.of(byte))
  const socket = new AbortController()

  const isLargeAborted = serve([large.file])
  await expect(downloadHistory(large.notification, {})).rejects.toThrow('too large')
  expect(isLargeAborted()).toBe(true)

  const cases: [pieces: Uint8Array[], seconds: number, reason: string][] = [
    [[good.file.subarray(0, 20)], 0, 'Timed Out'],
    [bytes, 50, 'Timed Out'],
    [[good.file.subarray(0, 20)], 0, 'socket ended'],
  ]
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  for (const [pieces, seconds, reason] of cases) {
    const isAborted = serve(pieces, seconds)
    let outcome: string | undefined
    downloadHistory(good.notification, { signal: socket.signal }).then(
      () => (outcome = 'whole'),
      error => (outcome = error.message),
    )
    if (reason === 'socket ended') setTimeout(() => socket.abort(new Error(reason)), 2000)
    let passed = 0
    for (; outcome === undefined; passed++) {
      await yieldToEventLoop()
      vi.advanceTimersByTime(1000)
    }
    expect([outcome, isAborted(), vi.getTimerCount()]).toEqual([reason, true, 0])
    expect(passed).toBeLessThan(330)
  }
  vi.useRealTimers()
  vi.unstubAllGlobals()

  service.files.set(good.notification.directPath!, good.file.subarray(0, -16))
  await expect(downloadHistory(good.notification, {})).rejects.toThrow('wrong MAC')
})
