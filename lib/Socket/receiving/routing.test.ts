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
  Object.assign(core.signalRepository, { decryptMessage: async () => encodeWAMessage({ conversation: 'Yes!' }) })
  vi.mocked(makeSocket).mockReturnValue(core as never)
  const caches = { msgRetryCounterCache: cache, callOfferCache: cache }
  socket = makeMessagesRecvSocket({ ...DEFAULT_CONNECTION_CONFIG, auth: core.authState, logger, ...caches })
  core.ev.on('messages.upsert', ({ messages }) => upserted.push(...messages.map(({ key }) => key.id!)))
})
afterEach(async () => {
  await core.end()
  vi.useRealTimers()
})

const GUEST = '200@s.whatsapp.net'
const STRANGER = '666@s.whatsapp.net'
const MEGABYTE = Buffer.alloc(2 ** 20)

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

test('an id far longer than any honest one is answered and goes no further', async () => {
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

test.each([undefined, '1'])('a flood (offline: %s) is left to the service beyond its share', async offline => {
  const release = holdMessages()
  for (let at = 0; at < 20; at++) arrive('message', { id: `${at}`, from: STRANGER, offline }, enc(MEGABYTE))
  arrive('message', { id: 'reply', from: GUEST, offline }, enc())
  release()
  await settle()
  expect(upserted).toEqual([...'01234567', 'reply'])
  expect(answered()).toEqual(upserted)

  arrive('message', { id: '8', from: STRANGER, offline }, enc(MEGABYTE))
  await settle()
  expect(upserted.at(-1)).toBe('8')
})

test('no message overtakes so many unanswered ones of its sender that their keys would be discarded', async () => {
  const release = holdMessages()
  for (let at = 0; at < 8; at++) arrive('message', { id: `${at}`, from: GUEST }, enc(MEGABYTE))
  for (let at = 8; at < 2009; at++) arrive('message', { id: `${at}`, from: GUEST }, enc())
  release()
  await settle()
  arrive('message', { id: 'later', from: GUEST }, enc())
  arrive('receipt', { id: 'receipt', from: GUEST })
  await settle()
  expect(answered()).toEqual([...'01234567', 'receipt'])
})

test('several senders who flood leave room for a guest', async () => {
  const release = holdMessages()
  for (let at = 0; at < 100; at++) arrive('message', { id: `${at}`, from: `${at % 5}@lid` }, enc(MEGABYTE))
  arrive('message', { id: 'reply', from: GUEST }, enc())
  release()
  await settle()
  expect(upserted).toContain('reply')
})

test('floods from many senders have one bound, and keep no receipt out', async () => {
  const release = holdMessages()
  for (let at = 0; at < 50; at++) arrive('message', { id: `${at}`, from: `${at}@lid` }, enc(MEGABYTE))
  arrive('receipt', { id: 'retry', from: GUEST, type: 'retry' })
  release()
  await settle()
  expect(upserted).toHaveLength(24)
  expect(answered().sort()).toEqual([...upserted, 'retry'].sort())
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
