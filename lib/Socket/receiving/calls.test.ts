import { afterEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import type { CallEvent } from '../../Types/call'
import { WAMessageStubType as Type, type WAMessage } from '../../Types/message'
import type { BinaryNode } from '../../WABinary/types'
import { makeSocket } from '../core'
import { logger, scriptedCore } from '../test-core'
import { makeMessagesRecvSocket } from './index'

vi.mock('../core')

const core = scriptedCore()
vi.mocked(makeSocket).mockReturnValue(core as never)
makeMessagesRecvSocket({ ...DEFAULT_CONNECTION_CONFIG, auth: core.authState, logger })
afterEach(() => core.end())

const video: BinaryNode = { tag: 'video', attrs: {} }
const GROUP = { type: 'group', 'group-jid': '1@g.us' }
const TIMEOUT = { reason: 'timeout' }
const stanza = (id: string, tag: string, attrs: BinaryNode['attrs'] = {}, ...content: BinaryNode[]): BinaryNode => ({
  tag: 'call',
  attrs: { id: 'S', from: '200@s.whatsapp.net', t: '1700000000' },
  content: [{ tag, attrs: { 'call-id': id, 'call-creator': '200:1@s.whatsapp.net', ...attrs }, content }],
})

test('later call stanzas get the call type from the offer, and missed calls appear in the chat', async () => {
  const calls: CallEvent[] = []
  const messages: WAMessage[] = []
  core.ev.on('call', events => calls.push(...events))
  core.ev.on('messages.upsert', upsert => messages.push(...upsert.messages))
  const stanzas = [
    stanza('1:1', 'offer', { caller_pn: '200@s.whatsapp.net' }, video),
    stanza('1:1', 'relaylatency', { 'latency-ms': '42' }),
    stanza('1:1', 'terminate', TIMEOUT),
    stanza('group', 'offer_notice', GROUP),
    stanza('group', 'accept'),
    stanza('unknown', 'terminate', TIMEOUT),
  ]
  for (const [at, node] of stanzas.entries()) {
    core.ws.emit('CB:call', node)
    await eventually(() => expect(calls).toHaveLength(at + 1))
  }
  core.ev.flush()

  const known = { isVideo: true, isGroup: false, callerPn: '200@s.whatsapp.net' }
  expect(calls).toMatchObject([
    { id: '1:1', chatId: '200@s.whatsapp.net', from: '200:1@s.whatsapp.net', status: 'offer', ...known },
    { status: 'relaylatency', latencyMs: 42, ...known },
    { status: 'timeout', ...known },
    { status: 'offer', isGroup: true, groupJid: '1@g.us' },
    { status: 'accept', isGroup: true },
    { status: 'timeout' },
  ])
  expect(messages).toMatchObject([
    { key: { id: '1:1', fromMe: false }, messageStubType: Type.CALL_MISSED_VIDEO },
    { key: { id: 'group' }, message: { call: { callKey: Buffer.from('group') } } },
    { key: { id: 'unknown' }, messageStubType: Type.CALL_MISSED_VOICE },
  ])
})
