import { afterEach, expect, test, vi } from 'vitest'
import { proto } from '../../../ZIZidur'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import type { SocketConfig } from '../../Types/config'
import { makeTimedCache } from '../../Utils/common/timed-cache'
import { encodeWAMessage, unpadRandomMax16 } from '../../Utils/records/message-plaintext'
import { makeSocket } from '../core'
import { logger, scriptedCore } from '../test-core'
import { makeMessagesRecvSocket } from './index'

vi.mock('../core')
afterEach(() => vi.useRealTimers())

function start(options?: Partial<SocketConfig>) {
  vi.useFakeTimers()
  const core = scriptedCore()
  const encrypted: Uint8Array[] = []
  Object.assign(core.signalRepository, {
    validateSession: async () => ({ exists: true }),
    decryptMessage: async ({ ciphertext }: { ciphertext: Uint8Array }) => ciphertext,
    async encryptMessage({ data }: { data: Uint8Array }) {
      encrypted.push(data)
      return { type: 'msg', ciphertext: data }
    },
  })
  vi.mocked(makeSocket).mockReturnValue(core as never)
  const socket = makeMessagesRecvSocket({ ...DEFAULT_CONNECTION_CONFIG, auth: core.authState, logger, ...options })
  return { core, socket, encrypted }
}

test('a placeholder resend is requested once, not if the message arrives first, and again after a timeout', async () => {
  const { core, socket, encrypted } = start()
  const key = { remoteJid: '200@s.whatsapp.net', id: 'A', fromMe: false, participantAlt: '2000@lid' }

  const ask = async () => {
    const answer = socket.requestPlaceholderResend(key)
    await vi.advanceTimersByTimeAsync(2000)
    return answer
  }
  const early = socket.requestPlaceholderResend(key)
  await vi.advanceTimersByTimeAsync(1000)
  const enc = { tag: 'enc', attrs: { type: 'msg' }, content: encodeWAMessage({ conversation: 'Yes!' }) }
  core.ws.emit('CB:message', { tag: 'message', attrs: { id: 'A', from: key.remoteJid }, content: [enc] })
  await vi.advanceTimersByTimeAsync(1000)
  expect(await early).toBe('RESOLVED')
  expect(core.sent.splice(0)).toMatchObject([{ tag: 'receipt' }])

  const requestId = await ask()
  expect(core.sent).toMatchObject([{ tag: 'message', attrs: { id: requestId, category: 'peer' } }])
  const { deviceSentMessage } = proto.Message.decode(unpadRandomMax16(encrypted[0]!))
  expect(deviceSentMessage?.message?.protocolMessage?.peerDataOperationRequestMessage).toMatchObject({
    placeholderMessageResendRequest: [{ messageKey: { remoteJid: key.remoteJid, id: 'A' } }],
  })

  expect(await ask()).toBeUndefined()
  await vi.advanceTimersByTimeAsync(8000)
  expect(await ask()).not.toBe(requestId)

  const late = socket.requestPlaceholderResend({ ...key, id: 'B' })
  await core.end()
  expect(await late).toBeUndefined()
  expect(core.sent).toHaveLength(2)
})

test('an undecryptable message causes at most maxMsgRetryCount retry receipts and two requests to the phone', async () => {
  const { core } = start({ maxMsgRetryCount: 3 })
  const deleteSession = vi.fn()
  Object.assign(core.signalRepository, { deleteSession })
  Object.assign(core.authState.creds, { account: {} })
  Object.assign(core.ws, { isOpen: true })
  const enc = { tag: 'enc', attrs: { type: 'msg' }, content: Buffer.of(0) }
  const requests: unknown[] = []
  for (let time = 0; time < 4; time++) {
    core.ws.emit('CB:message', { tag: 'message', attrs: { id: 'A', from: '200@s.whatsapp.net' }, content: [enc] })
    await vi.advanceTimersByTimeAsync(20_000)
    requests.push(core.sent.splice(0).map(({ tag }) => tag))
  }
  expect(requests).toEqual([['receipt', 'ack', 'message'], ['receipt', 'ack', 'message'], ['receipt', 'ack'], ['ack']])
  expect(deleteSession.mock.calls).toEqual([[['200@s.whatsapp.net']]])
  await core.end()
})

test.each(['get', 'del'] as const)('a failing placeholderResendCache.%s is only reported', async method => {
  const placeholderResendCache = makeTimedCache({ seconds: 60 })
  const { core, socket } = start({ placeholderResendCache })
  const upserted: unknown[] = []
  core.ev.on('messages.upsert', ({ messages }) => upserted.push(...messages.map(({ key }) => key.id)))
  const from = '200@s.whatsapp.net'
  const request = socket.requestPlaceholderResend({ remoteJid: from, id: 'A' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(await request).toBe(core.sent[0]?.attrs.id)

  const failure = new Error('the cache is down')
  vi.spyOn(placeholderResendCache, method).mockRejectedValue(failure)
  await vi.advanceTimersByTimeAsync(8000)
  expect(core.onUnexpectedError).toHaveBeenCalledExactlyOnceWith(failure, expect.any(String))

  const enc = { tag: 'enc', attrs: { type: 'msg' }, content: encodeWAMessage({ conversation: 'Yes!' }) }
  core.ws.emit('CB:message', { tag: 'message', attrs: { id: 'with content', from }, content: [enc] })
  core.ws.emit('CB:message', { tag: 'message', attrs: { id: 'empty', from, t: `${Math.floor(Date.now() / 1000)}` } })
  await vi.advanceTimersByTimeAsync(2000)
  expect(upserted).toEqual(['with content', 'empty'])
  await core.end()
})

test('a flood of empty messages is acked and emitted, with requests to the phone limited per sender and in total', async () => {
  const { core } = start()
  let stubs = 0
  core.ev.on('messages.upsert', ({ messages }) => (stubs += messages.length))
  let nextId = 0
  /** Returns how many placeholder resend requests these senders cause. */
  async function flood(senders: number[], each: number): Promise<number> {
    core.sent.length = stubs = 0
    const t = `${Math.floor(Date.now() / 1000)}`
    for (const from of senders.flatMap(user => Array(each).fill(`${user}@s.whatsapp.net`))) {
      core.ws.emit('CB:message', { tag: 'message', attrs: { id: `${nextId++}`, from, t } })
    }
    await vi.advanceTimersByTimeAsync(2500)
    const acks = core.sent.filter(({ tag }) => tag === 'ack')
    expect([acks.length, stubs]).toEqual([senders.length * each, senders.length * each])
    return core.sent.length - acks.length
  }

  expect(await flood([666], 200)).toBe(32)
  expect(await flood([666, 200], 1)).toBe(1)
  await vi.advanceTimersByTimeAsync(8000)
  expect(await flood([...Array(150).keys()], 1)).toBe(96)
  await core.end()
})
