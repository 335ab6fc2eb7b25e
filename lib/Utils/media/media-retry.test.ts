import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { afterEach, expect, it, vi } from 'vitest'
import { proto } from '../../../ZIZidur'
import { statusCodeOf } from '../../Types/status-error'
import { getBinaryNodeChild, getBinaryNodeChildBuffer } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { decodeMediaRetryNode, renewMediaLocation } from './media-retry'

afterEach(() => vi.useRealTimers())

const mediaKey = randomBytes(32)
const retryKey = Buffer.from(hkdfSync('sha256', mediaKey, '', 'WhatsApp Media Retry Notification', 32))
const key = { id: '3EB0AB', remoteJid: '123@g.us', participant: '456@lid' }

/** Plays the phone: decrypts the request's receipt, and answers with the encrypted notification. */
function answerOfPhone(request: BinaryNode, notification: proto.MediaRetryNotification): BinaryNode {
  const sealed = getBinaryNodeChild(request, 'encrypt')
  const ciphertext = getBinaryNodeChildBuffer(sealed, 'enc_p')!
  const decipher = createDecipheriv('aes-256-gcm', retryKey, getBinaryNodeChildBuffer(sealed, 'enc_iv')!)
  decipher.setAAD(Buffer.from(request.attrs.id!)).setAuthTag(ciphertext.subarray(-16))
  const receipt = Buffer.concat([decipher.update(ciphertext.subarray(0, -16)), decipher.final()])
  const { stanzaId } = proto.ServerErrorReceipt.decode(receipt)

  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', retryKey, iv).setAAD(Buffer.from(stanzaId!))
  const answer = Buffer.concat([
    cipher.update(proto.MediaRetryNotification.encode(notification).finish()),
    cipher.final(),
    cipher.getAuthTag(),
  ])
  const parts = { enc_p: answer, enc_iv: iv }
  const content = Object.entries(parts).map(([tag, content]) => ({ tag, attrs: {}, content }))
  return {
    tag: 'notification',
    attrs: { id: stanzaId! },
    content: [getBinaryNodeChild(request, 'rmr')!, { tag: 'encrypt', attrs: {}, content }],
  }
}

const renew = (
  content: { directPath: string; url?: string; mediaKey?: Uint8Array },
  answer: (request: BinaryNode) => BinaryNode | undefined,
) => {
  const ev = new EventEmitter()
  const sendNode = async (request: BinaryNode) => {
    expect(request.attrs).toEqual({ id: key.id, to: '789@s.whatsapp.net', type: 'server-error' })
    const node = answer(request)
    if (node) ev.emit('messages.media-update', [{ key: { id: 'another' } }, decodeMediaRetryNode(node)])
  }
  const options = { meId: '789:4@s.whatsapp.net', ev, sendNode, getMediaHost: () => 'media.test' }
  return renewMediaLocation(key, Object.assign(content, { mediaKey: content.mediaKey ?? mediaKey }), options)
}

it.each([
  ['a message', mediaKey],
  ['a message that was stored as JSON', mediaKey.toString('base64') as never],
])('after a re-upload by the phone, sets the new path in %s', async (_, mediaKey) => {
  const content = { directPath: '/old', mediaKey }
  await renew(content, request => answerOfPhone(request, { result: 1, directPath: '/new' }))
  expect(content).toEqual({ mediaKey, directPath: '/new', url: 'https://media.test/new' })
})

const refusal = (request: BinaryNode, code: string): BinaryNode => ({
  tag: 'notification',
  attrs: { id: key.id },
  content: [getBinaryNodeChild(request, 'rmr')!, { tag: 'error', attrs: { code } }],
})
it.each<[string, (request: BinaryNode) => BinaryNode | undefined, number, string]>([
  ['has lost the file', request => answerOfPhone(request, { result: 2 }), 404, 'by device (NOT_FOUND)'],
  ['reports a general error', request => answerOfPhone(request, { result: 0 }), 418, 'by device (GENERAL_ERROR)'],
  ['does not say how it went', request => answerOfPhone(request, { directPath: '/new' }), 404, 'by device ('],
  [
    'answers with a path that leads to another host',
    request => answerOfPhone(request, { result: 1, directPath: '.org/' }),
    400,
    'Invalid direct path',
  ],
  ['refuses with a known error code', request => refusal(request, '3'), 412, 'Failed to re-upload media (3)'],
  ['refuses with an unknown error code', request => refusal(request, '7'), 500, 'Failed to re-upload media (7)'],
  ['keeps silent', () => undefined, 408, 'Timed Out'],
])('leaves a message as it was when the phone %s', async (_, answer, statusCode, message) => {
  vi.useFakeTimers()
  const content = { directPath: '/old' }
  const outcome = renew(content, answer).catch(error => error)
  await vi.advanceTimersByTimeAsync(60_000)
  const error = await outcome
  expect([statusCodeOf(error), error.message]).toEqual([statusCode, expect.stringContaining(message)])
  expect(content).toEqual({ mediaKey, directPath: '/old' })
})
