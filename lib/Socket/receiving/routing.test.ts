import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import { encodeWAMessage } from '../../Utils/records/message-plaintext'
import type { BinaryNode } from '../../WABinary/types'
import { makeSocket } from '../core'
import { logger, type ScriptedCore, scriptedCore } from '../test-core'
import { makeMessagesRecvSocket } from './index'

vi.mock('../core')

let core: ScriptedCore
let socket: ReturnType<typeof makeMessagesRecvSocket>
let upserted: string[]
const cache = { get: vi.fn(), set: vi.fn(), del: vi.fn(), flushAll: vi.fn() }

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  core = scriptedCore()
  upserted = []
  Object.assign(core.ws, { isOpen: true })
  Object.assign(core.signalRepository, {
    async decryptMessage({ ciphertext }: { ciphertext: Uint8Array }) {
      if (ciphertext === UNREADABLE) throw new Error('Bad MAC')
      return encodeWAMessage({ conversation: 'Yes!' })
    },
  })
  vi.mocked(makeSocket).mockReturnValue(core as never)
  const options = {
    msgRetryCounterCache: cache,
    callOfferCache: cache,
    shouldIgnoreJid: (jid: string) => jid === IGNORED,
  }
  socket = makeMessagesRecvSocket({ ...DEFAULT_CONNECTION_CONFIG, auth: core.authState, logger, ...options })
  core.ev.on('messages.upsert', ({ messages }) => upserted.push(...messages.map(({ key }) => key.id!)))
})
afterEach(async () => {
  await core.end()
  vi.useRealTimers()
})

const GUEST = '200@s.whatsapp.net'
const STRANGER = '666@s.whatsapp.net'
const IGNORED = '999@s.whatsapp.net'
const MEGABYTE = Buffer.alloc(2 ** 20)
const UNREADABLE = Buffer.of(1)
const BACKLOGS = [
  ['live', undefined],
  ['offline', '1'],
] as const

const arrive = (tag: string, attrs: BinaryNode['attrs'], ...content: BinaryNode[]) =>
  core.ws.emit(`CB:${tag}`, { tag, attrs, content })
const enc = (content = Buffer.of(0)): BinaryNode => ({ tag: 'enc', attrs: { type: 'msg' }, content })
const answered = () => core.sent.map(({ attrs }) => attrs.id)

async function settle(): Promise<void> {
  for (let turn = 0; turn < 10; turn++) await new Promise(setImmediate)
  core.ev.flush()
}

/** Nothing is decrypted until the returned function is called. */
function holdMessages(): () => void {
  let release = () => {}
  const held = new Promise<void>(resolve => (release = resolve))
  void socket.messageMutex.mutex(() => held)
  return release
}

/** An undecryptable message holds the queue in the pause after its retry receipt, until the returned function runs. */
async function pauseForRetry(offline?: string): Promise<() => Promise<void>> {
  arrive('message', { id: 'unreadable', from: STRANGER, offline }, enc(UNREADABLE))
  await settle()
  core.sent.length = 0
  return async () => {
    vi.advanceTimersByTime(DEFAULT_CONNECTION_CONFIG.retryRequestDelayMs)
    await settle()
  }
}

test('stanzas with an overlong id are acked and dropped', async () => {
  const id = 'A'.repeat(129)
  arrive('message', { id, from: STRANGER }, enc())
  arrive('receipt', { id, from: STRANGER, type: 'retry' })
  arrive('call', { id: 'C', from: STRANGER }, { tag: 'offer', attrs: { 'call-id': id } })
  await settle()
  expect(core.sent.map(({ tag, attrs }) => [tag, attrs.class, attrs.error]).sort()).toEqual([
    ['ack', 'call', undefined],
    ['ack', 'message', '500'],
    ['ack', 'receipt', undefined],
  ])
  expect([upserted, cache.get.mock.calls, cache.set.mock.calls]).toEqual([[], [], []])
})

test('stanzas of a chat that shouldIgnoreJid names are acked and emit no events', async () => {
  const emitted = vi.fn()
  core.ev.process(emitted)
  arrive('message', { id: 'A', from: IGNORED }, enc())
  arrive('receipt', { id: 'B', from: IGNORED })
  arrive('receipt', { id: 'C', from: '100@s.whatsapp.net', recipient: IGNORED, type: 'read-self' })
  arrive('call', { id: 'D', from: IGNORED }, { tag: 'offer', attrs: { 'call-id': 'call' } })
  await settle()
  expect(answered().sort()).toEqual(['A', 'B', 'C', 'D'])
  expect(emitted).not.toHaveBeenCalled()
})

test.each(BACKLOGS)('a backlog of %s messages above the memory limit is processed completely', async (_, offline) => {
  await (await pauseForRetry())()
  const ids = Array.from({ length: 60 }, (_, at) => `${at}`)
  for (const backlog of [ids.slice(0, 30), ids.slice(30)]) {
    const release = holdMessages()
    for (const id of backlog) arrive('message', { id, from: GUEST, offline }, enc(MEGABYTE))
    release()
    await settle()
  }
  expect(answered()).toEqual(ids)
})

test.each(BACKLOGS)(
  "while the queue pauses after a retry receipt, %s messages above their sender's quota stay unacked",
  async (_, offline) => {
    const resume = await pauseForRetry(offline)
    for (let at = 0; at < 20; at++) arrive('message', { id: `${at}`, from: STRANGER, offline }, enc(MEGABYTE))
    arrive('message', { id: 'reply', from: GUEST, offline }, enc())
    await resume()
    expect(answered()).toEqual([...'01234567', 'reply'])
    expect(upserted).toEqual(['unreadable', ...answered()])
  },
)

test("a queue above its total memory limit leaves stanzas above their sender's quota unacked, even if it is not paused", async () => {
  const release = holdMessages()
  for (let at = 0; at < 30; at++) {
    arrive('message', { id: `${at}`, from: STRANGER, offline: '1' }, enc(MEGABYTE))
    arrive('receipt', { id: `receipt ${at}`, from: STRANGER, offline: '1' }, enc(MEGABYTE))
  }
  arrive('message', { id: 'reply', from: GUEST, offline: '1' }, enc())
  release()
  await settle()
  expect(answered()).toEqual([...Array.from({ length: 24 }, (_, at) => [`${at}`, `receipt ${at}`]).flat(), 'reply'])
})

test.each([
  ['from the same address', { from: GUEST }],
  ['from its other address', { from: '2000@lid', sender_pn: GUEST }],
  ['in a group', { from: '1@g.us', participant: '2000:1@lid', participant_pn: GUEST }],
])("after a message left unacked, the sender's next one %s stays unacked", async (_, attrs) => {
  const resume = await pauseForRetry()
  for (let at = 0; at < 9; at++) arrive('message', { id: `${at}`, from: GUEST }, enc(MEGABYTE))
  await resume()
  arrive('message', { id: 'later', ...attrs }, enc())
  arrive('receipt', { id: 'receipt', from: GUEST })
  await settle()
  expect(answered()).toEqual([...'01234567', 'receipt'])
})

test('a flood from many senders blocks neither receipts nor senders with few queued messages', async () => {
  const resume = await pauseForRetry()
  for (let at = 0; at < 100; at++) arrive('message', { id: `${at}`, from: `${at % 25}@lid` }, enc(MEGABYTE))
  for (const id of ['reply', 'another']) arrive('message', { id, from: GUEST }, enc())
  arrive('receipt', { id: 'receipt', from: '0@lid' })
  await resume()
  expect(answered()).toEqual(['receipt', ...Array.from({ length: 25 }, (_, at) => `${at}`), 'reply', 'another'])
})

test('a queued stanza larger than the memory limit blocks no receipt from others', async () => {
  await pauseForRetry('1')
  const content = Array<BinaryNode>(100_000).fill({ tag: 'a', attrs: {} })
  core.ws.emit('CB:receipt', { tag: 'receipt', attrs: { id: 'parked', from: STRANGER, offline: '1' }, content })
  arrive('receipt', { id: 'retry', from: GUEST, type: 'retry' })
  await settle()
  expect(answered()).toEqual(['retry'])
})

test("an offline retry receipt waits for other senders' earlier offline messages", async () => {
  const resume = await pauseForRetry('1')
  arrive('message', { id: 'ahead', from: STRANGER, offline: '1' }, enc())
  arrive('receipt', { id: 'retry', from: GUEST, type: 'retry', offline: '1' })
  await resume()
  expect(answered()).toEqual(['ahead', 'retry'])
})

test("a live message waits for its sender's offline messages, and for nobody else's", async () => {
  const release = holdMessages()
  for (const id of ['first', 'second']) arrive('message', { id, from: GUEST, offline: '1' }, enc())
  arrive('message', { id: 'third', from: GUEST }, enc())
  arrive('message', { id: 'other', from: STRANGER }, enc())
  release()
  await settle()
  expect(answered()).toEqual(['first', 'other', 'second', 'third'])
})
