import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import type { BinaryNode } from '../../WABinary/types'
import { makeSocket } from '../core'
import { logger, type ScriptedCore, scriptedCore } from '../test-core'
import { sendMessagesAgain } from './answer-retries'
import { makeMessagesRecvSocket } from './index'

vi.mock('../core')
vi.mock('./answer-retries')

let core: ScriptedCore
let emitted: Record<string, unknown>

beforeEach(() => {
  core = scriptedCore()
  emitted = {}
  vi.mocked(makeSocket).mockReturnValue(core as never)
  vi.mocked(sendMessagesAgain).mockReset()
  makeMessagesRecvSocket({ ...DEFAULT_CONNECTION_CONFIG, auth: core.authState, logger })
  core.ev.process(events => void Object.assign(emitted, events))
})
afterEach(() => core.end())

const GUEST = '200:5@s.whatsapp.net'
const PHONE = '100@s.whatsapp.net'
const PHONE_LID = '1000@lid'

async function receive(attrs: BinaryNode['attrs'], content?: BinaryNode[]): Promise<void> {
  core.ws.emit('CB:receipt', { tag: 'receipt', attrs: { id: 'A', t: '1700000000', ...attrs }, content })
  await eventually(() => expect(core.sent).toContainEqual(expect.objectContaining({ tag: 'ack' })))
}

test.each<[what: string, attrs: BinaryNode['attrs'], key: object | undefined, status?: number]>([
  ['delivered', { from: GUEST }, { remoteJid: GUEST, fromMe: true }, 3],
  ['read on our phone', { from: PHONE, recipient: GUEST, type: 'read-self' }, { remoteJid: GUEST, fromMe: false }, 4],
  ['sent from our phone', { from: PHONE_LID, recipient: GUEST, type: 'sender' }, { remoteJid: GUEST, fromMe: true }, 2],
  ['none for type "inactive"', { from: GUEST, type: 'inactive' }, undefined],
])('a receipt emits the status of its message: %s', async (_, attrs, key, status) => {
  await receive(attrs)
  const update = { key: { id: 'A', ...key }, update: { status, messageTimestamp: 1_700_000_000 } }
  expect(emitted).toMatchObject(key ? { 'messages.update': [update] } : {})
  expect(Object.keys(emitted)).toHaveLength(key ? 1 : 0)
})

test('delivery and read receipts of a group member are merged for each message', async () => {
  const list = { tag: 'list', attrs: {}, content: ['B', 'C'].map(id => ({ tag: 'item', attrs: { id } })) }
  const member = { from: '1@g.us', participant: GUEST, offline: '1' }
  Object.assign(core.ws, { isOpen: true })
  core.ev.buffer()
  await receive(member, [list])
  core.sent.length = 0
  await receive({ ...member, type: 'read', t: '1700000005' })
  core.ev.flush()
  const receipt = { userJid: '200@s.whatsapp.net', receiptTimestamp: 1_700_000_000 }
  expect(emitted).toEqual({
    'message-receipt.update': ['A', 'B', 'C'].map(id => ({
      key: { remoteJid: '1@g.us', id, fromMe: true, participant: GUEST },
      receipt: id === 'A' ? { ...receipt, readTimestamp: 1_700_000_005 } : receipt,
    })),
  })
})

test('own messages are sent again to a device that asks', async () => {
  await receive({ from: GUEST, type: 'retry' })
  const [, key, ids] = vi.mocked(sendMessagesAgain).mock.calls[0]!
  expect([key, ids]).toMatchObject([{ remoteJid: GUEST, fromMe: true, participant: GUEST }, ['A']])

  // A stranger requests a retry of somebody else's message
  core.sent.length = 0
  await receive({ id: 'B', from: GUEST, recipient: '300@s.whatsapp.net', type: 'retry' })
  expect(sendMessagesAgain).toHaveBeenCalledTimes(1)
})

test('receipts still queued when the socket ends are neither handled nor acked', async () => {
  let finishFirst = () => {}
  vi.mocked(sendMessagesAgain).mockReturnValue(new Promise(resolve => (finishFirst = resolve)))
  for (const id of ['A', 'B']) {
    core.ws.emit('CB:receipt', { tag: 'receipt', attrs: { id, from: GUEST, type: 'retry' } })
  }
  await eventually(() => expect(sendMessagesAgain).toHaveBeenCalled())
  await core.end()
  finishFirst()
  await new Promise(setImmediate)
  expect(sendMessagesAgain).toHaveBeenCalledTimes(1)
  expect(core.sent).toEqual([])
})
