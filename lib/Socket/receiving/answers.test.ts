import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { seededRandom } from '../../../dev/random'
import type { proto } from '../../../ZIZidur'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import type { WAMessage } from '../../Types/message'
import { encodeNewsletterMessage, encodeWAMessage } from '../../Utils/records/message-plaintext'
import type { BinaryNode } from '../../WABinary/types'
import { makeSocket } from '../core'
import { logger, type ScriptedCore, scriptedCore } from '../test-core'
import { makeMessagesRecvSocket } from './index'

const random = seededRandom()

vi.mock('../core')
vi.mock('./retry-requests', () => ({
  sendRetryRequest: ({ inner }: { inner: ScriptedCore }, { attrs }: BinaryNode) =>
    inner.sendNode({ tag: 'receipt', attrs: { id: attrs.id, type: 'retry' } }),
}))

let core: ScriptedCore
/** The receipts and acks that the socket tried to send, by stanza id. */
let answers: Map<string, string[]>
let upserted: WAMessage[]
/** The probability that a send, a store operation or a listener throws. */
let failures: number

const failSometimes = async () => {
  if (random.fraction() < failures) throw new Error('by chance')
}

beforeEach(() => {
  answers = new Map()
  upserted = []
  failures = 0
  core = scriptedCore()
  Object.assign(core.ws, { isOpen: true })
  Object.assign(core.signalRepository, {
    decryptMessage: async ({ ciphertext }: { ciphertext: Uint8Array }) => {
      const text = Buffer.from(ciphertext).toString()
      if (text.startsWith('fail: ')) throw new Error(text.slice(6))
      return ciphertext
    },
    migrateSession: failSometimes,
  })
  Object.assign(core.signalRepository.lidMapping, { storeLIDPNMappings: failSometimes })
  core.sendNode = async ({ tag, attrs }) => {
    core.sent.push({ tag, attrs })
    const answer = [tag, attrs.type !== 'text' && attrs.type, attrs.error].filter(Boolean).join(' ')
    answers.set(`${attrs.id}`, [...(answers.get(`${attrs.id}`) ?? []), answer])
    await failSometimes()
  }
  vi.mocked(makeSocket).mockReturnValue(core as never)
  makeMessagesRecvSocket({ ...DEFAULT_CONNECTION_CONFIG, auth: core.authState, logger, retryRequestDelayMs: 0 })
  core.ev.on('messages.upsert', ({ messages }) => {
    upserted.push(...messages)
    if (random.fraction() < failures) throw new Error('by chance')
  })
})
afterEach(() => core.end())

const GUEST = '200:5@s.whatsapp.net'
const HOST = '100@s.whatsapp.net'
const now = () => `${Math.floor(Date.now() / 1000)}`
const daysAgo = (days: number) => `${Number(now()) - days * 86_400}`

type Stanza = Omit<BinaryNode, 'tag'> & { tag?: string }
const enc = (message: proto.Message | string, type = 'msg'): BinaryNode => ({
  tag: 'enc',
  attrs: { type },
  content: typeof message === 'string' ? Buffer.from(`fail: ${message}`) : encodeWAMessage(message),
})
const text = { conversation: 'Yes!' }
const history = { protocolMessage: { historySyncNotification: { syncType: 0 } } }
const unavailable = (type: string): BinaryNode => ({ tag: 'unavailable', attrs: { type } })
const plaintext = { tag: 'plaintext', attrs: {}, content: encodeNewsletterMessage(text) }

/** The receipts and acks that each kind of stanza gets, and whether a message is upserted. */
const TABLE: [kind: string, stanza: Stanza, answers: string[], isUpserted: boolean][] = [
  ['a text', { attrs: { from: GUEST }, content: [enc(text)] }, ['receipt inactive'], true],
  ['our own message', { attrs: { from: HOST, recipient: GUEST }, content: [enc(text)] }, ['receipt sender'], true],
  ['a peer message', { attrs: { from: HOST, category: 'peer' }, content: [enc('?')] }, ['receipt peer_msg'], true],
  ['history', { attrs: { from: HOST }, content: [enc(history)] }, ['receipt sender', 'receipt hist_sync'], true],
  ['history forged by a stranger', { attrs: { from: GUEST }, content: [enc(history)] }, ['receipt inactive'], true],
  ['a newsletter message', { attrs: { from: '1@newsletter' }, content: [plaintext] }, ['ack'], true],
  ['a bot message', { attrs: { from: GUEST }, content: [enc(text, 'msmsg')] }, ['ack 495'], false],
  ['a malformed message', { attrs: { from: '1@g.us' }, content: [enc(text)] }, ['ack 500'], false],
  ['a duplicate', { attrs: { from: GUEST }, content: [enc('Key used already or never filled')] }, ['ack 487'], false],
  ['an empty message', { attrs: { from: GUEST }, content: [] }, ['ack'], true],
  ['unavailable content', { attrs: { from: GUEST }, content: [unavailable('bot_unavailable_fanout')] }, ['ack'], false],
  ['an old empty message', { attrs: { from: GUEST, t: daysAgo(15) }, content: [] }, ['ack'], false],
  ['an undecryptable text', { attrs: { from: GUEST }, content: [enc('Bad MAC')] }, ['receipt retry', 'ack 500'], true],
  [
    'an expired status',
    { attrs: { from: 'status@broadcast', participant: GUEST, t: daysAgo(2) }, content: [enc('Bad MAC')] },
    ['ack'],
    false,
  ],
  [
    'a call',
    { tag: 'call', attrs: { from: GUEST }, content: [{ tag: 'offer', attrs: { 'call-id': 'C' } }] },
    ['ack'],
    false,
  ],
  ['a malformed call', { tag: 'call', attrs: { from: GUEST } }, ['ack'], false],
  ['a read receipt', { tag: 'receipt', attrs: { from: GUEST, type: 'read' } }, ['ack read'], false],
  ['a retry receipt', { tag: 'receipt', attrs: { from: GUEST, type: 'retry' } }, ['ack retry'], false],
  [
    'a notification of type "unheard of"',
    { tag: 'notification', attrs: { from: GUEST, type: 'unheard of' } },
    ['ack unheard of'],
    false,
  ],
]

let nextId = 0
function arrive([, { tag = 'message', attrs, content }]: (typeof TABLE)[number], offline?: string): string {
  const id = `S${nextId++}`
  core.ws.emit(`CB:${tag}`, { tag, attrs: { id, t: now(), offline, ...attrs }, content })
  return id
}
const allAnswered = (count: number) => eventually(() => expect(answers.size).toBe(count))
const settle = () => new Promise(resolve => setTimeout(resolve, 50))

// Joined, as the runner would truncate a list in the title
test.each(TABLE.map(row => [row[0], row[2].join(', '), row] as const))(
  '%s is answered with "%s"',
  async (_kind, _answers, row) => {
    const id = arrive(row)
    await allAnswered(1)
    await settle()
    expect(answers.get(id)).toEqual(row[2])
    expect(upserted.map(({ key }) => key.id)).toEqual(row[3] ? [id] : [])
  },
)

test.each<[what: string, attrs: BinaryNode['attrs'], to: string | undefined]>([
  ['a recipient by LID', { recipient: '2000@lid' }, HOST],
  ['our own LID', { recipient: GUEST, sender_lid: '1000@lid' }, HOST],
  ['phone numbers only', { recipient: GUEST }, undefined],
])('the "sender" receipt is addressed to our phone only if a LID is involved: %s', async (_, attrs, to) => {
  arrive(['', { attrs: { from: HOST, ...attrs }, content: [enc(text)] }, [], true])
  await allAnswered(1)
  expect(core.sent[0]?.attrs).toMatchObject({ type: 'sender', recipient: attrs.recipient, to })
})

test('stanzas are answered once and in order, and messages delivered, while sends, storage and listeners fail', async () => {
  failures = 0.3
  const expected = Array.from({ length: 600 }, () => {
    const row = random.pick(TABLE)
    const isOffline = random.fraction() < 0.5
    return { id: arrive(row, isOffline ? '1' : undefined), row, isOffline }
  })
  await allAnswered(expected.length)
  await settle()
  failures = 0
  core.ev.flush()

  for (const { id, row } of expected) expect([row[0], answers.get(id)]).toEqual([row[0], row[2]])
  expect(upserted.map(({ key }) => key.id).sort()).toEqual(idsOf(expected.filter(({ row }) => row[3])).sort())
  const held = idsOf(expected.filter(({ row, isOffline }) => isOffline && row[1].attrs.type !== 'retry'))
  expect([...answers.keys()].filter(id => held.includes(id))).toEqual(held)
})

const idsOf = (stanzas: { id: string }[]) => stanzas.map(({ id }) => id)
