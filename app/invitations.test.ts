import { createHash } from 'node:crypto'
import { getEventListeners } from 'node:events'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, it, vi } from 'vitest'
import type { ScriptedSocket } from './test-engine'
import {
  advanceTime,
  boot,
  connected,
  currentSocket,
  NOT_CONFIRMED,
  NOT_CONNECTED,
  OK,
  ORDER,
  REFUSED,
  settle,
  unanswered,
} from './test-runtime'

it('sends a text, an image from the command, and the cached image', async () => {
  const { ask, command, socket } = await connected()
  const sent: unknown[] = []
  socket.answers.sendMessage = (id, jid, content) => {
    sent.push([jid, content])
    socket.ack(id as string)
  }
  const image = (text: string) => Buffer.from(text)
  const imageBase64 = image('own').toString('base64')
  expect(await ask('sendText', { phone: '+972', text: 'hi', requestId: 7 })).toEqual({
    ok: true,
    messageId: 'ID1',
    requestId: 7,
  })
  expect(await ask('sendImage', { phone: 972, useCachedImage: true })).toEqual({ ok: false, error: 'no image data' })
  await ask('sendImage', { phone: 972, useCachedImage: true, imageBase64, text: 'hi' })
  const cached = { imageBase64: image('cached').toString('base64'), mimeType: 'image/png' }
  expect(await ask('setImage', { ...cached, requestId: 8 })).toEqual({ ok: true, requestId: 8 })
  await ask('sendImage', { phone: 972, useCachedImage: true, imageBase64 })
  expect(await ask('sendImage', { phone: 972 })).toEqual({ ok: false, error: 'no image data' })
  command('clearImage')
  await ask('sendImage', { phone: 972, useCachedImage: true, imageBase64, mimeType: 'image/webp' })

  const to = '972@s.whatsapp.net'
  expect(sent).toEqual([
    [to, { text: 'hi' }],
    [to, { image: image('own'), caption: 'hi', mimetype: 'image/jpeg' }],
    [to, { image: image('cached'), caption: undefined, mimetype: 'image/png' }],
    [to, { image: image('own'), caption: undefined, mimetype: 'image/webp' }],
  ])
})

const PICTURE = Buffer.from([251, 239, 190, 1, 2, 3, 4])
const BASE64 = PICTURE.toString('base64')
it.each([
  ['base64', BASE64],
  ['wrapped lines', `${BASE64.slice(0, 4)}\r\n${BASE64.slice(4)}\n`],
  ['URL-safe base64', PICTURE.toString('base64url')],
  ['a data URL', `data:image/png;base64,${BASE64}`],
])('sends a picture given as %s, and its hash, by which its upload is reused', async (_, imageBase64) => {
  const { ask, socket } = await connected()
  const sent: unknown[] = []
  socket.answers.sendMessage = (id, _, content, hash) => {
    sent.push([(content as { image: Buffer }).image, hash])
    socket.ack(id as string)
  }
  await ask('setImage', { imageBase64 })
  await ask('sendImage', { phone: 972, useCachedImage: true })
  await ask('sendImage', { phone: 973, imageBase64 })
  const hash = createHash('sha256').update(PICTURE).digest('base64')
  expect(sent).toEqual([
    [PICTURE, hash],
    [PICTURE, hash],
  ])
})

it('reuses uploads after a reconnect, but not after the next "setImage"', async () => {
  const { ask, socket } = await connected()
  const order = { phone: 972, useCachedImage: true }
  await ask('setImage', { imageBase64: BASE64 })
  await ask('sendImage', order)
  socket.close(428)
  await advanceTime(4000)
  const next = currentSocket()
  next.open()
  await ask('sendImage', order)
  expect(next.mediaCaches[0]).toBe(socket.mediaCaches[0])
  await ask('setImage', { imageBase64: BASE64 })
  await ask('sendImage', order)
  expect(next.mediaCaches[1]).not.toBe(next.mediaCaches[0])
})

it.each([
  ['an empty data URL', 'data:,'],
  ['base64 that is nothing but padding', '='],
  ['a web address', 'https://example.com/card.png'],
  ['an object URL', 'blob:https://example.com/8f3e'],
  ['the source of an SVG', '<svg></svg>'],
  ['two joined base64 texts', `${BASE64}${BASE64}`],
  ['two joined data URLs', `data:image/png;base64,AAAAdata:image/png;base64,AAAA`],
])('refuses %s as a picture, and drops the cached one', async (_, imageBase64) => {
  const { ask, socket } = await connected()
  const NO_PICTURE = { ok: false, error: 'no image data' }
  await ask('setImage', { imageBase64: BASE64 })
  expect(await ask('sendImage', { phone: 972, imageBase64 })).toEqual(NO_PICTURE)
  expect(await ask('setImage', { imageBase64 })).toEqual(NO_PICTURE)
  expect(await ask('sendImage', { phone: 972, useCachedImage: true })).toEqual(NO_PICTURE)
  expect(socket.messageIds).toEqual([])
})

it("releases an order's base64 text before its reply, so that a batch does not fill the heap", async () => {
  const { command, socket } = await connected()
  socket.answers.sendMessage = () => new Promise(() => {})
  const order = () => {
    const payload = { phone: '972', imageBase64: 'AAAA' }
    command('sendImage', payload)
    return new WeakRef(payload)
  }
  const payload = order()
  await settle()
  setFlagsFromString('--expose-gc')
  runInNewContext('gc')()
  expect([payload.deref(), socket.messageIds]).toEqual([undefined, ['ID1']])
})

it.each<[string, (socket: ScriptedSocket) => unknown, object]>([
  ['an ack', socket => socket.ack('ID1'), OK],
  ['a receipt', socket => socket.receipt('ID1'), OK],
  ['a receipt with a list of ids', socket => socket.receipt('other', 'ID1'), OK],
  ['a nack', socket => socket.ack('ID1', '463'), REFUSED],
  ['a timeout', () => advanceTime(1), NOT_CONFIRMED],
  ['a closed socket', socket => socket.close(401), NOT_CONFIRMED],
])('%s ends the wait for an invitation, and removes its timer and listener', async (_, end, reply) => {
  const { command, last, socket } = await connected()
  socket.answers.sendMessage = unanswered
  command('sendText', ORDER)
  await advanceTime(69_999)
  socket.ack('other')
  await settle()
  expect(last('send-result')).toBeUndefined()
  await end(socket)
  await settle()
  expect(last('send-result')).toEqual(reply)
  // The session's own listener stays
  expect([vi.getTimerCount(), getEventListeners(socket.ended, 'abort').length]).toEqual([0, 1])
})

it('sends at most 20 invitations ahead of their acks, and fails those without one', async () => {
  const { command, sent, socket } = await connected()
  socket.answers.sendMessage = unanswered
  for (let guest = 0; guest < 100; guest++) command('sendText', { phone: guest, text: 'hi' })
  await advanceTime(60_000)
  expect(socket.messageIds).toHaveLength(20)
  await advanceTime(30_000)
  // Not queued yet when the socket ends
  command('sendText', ORDER)
  socket.close(408)
  await settle()
  expect(socket.messageIds).toHaveLength(40)
  const errors = sent.filter(({ name }) => name === 'send-result').map(({ payload }) => payload.error)
  expect(errors.sort()).toEqual([...Array(61).fill(NOT_CONNECTED.error), ...Array(40).fill(NOT_CONFIRMED.error)])
})

it('queued invitations fail with "not connected" as soon as the socket ends, while 20 others are still being prepared', async () => {
  const { ask, command, sent, socket } = await connected()
  socket.answers.sendMessage = () => new Promise(() => {})
  for (let guest = 0; guest < 30; guest++) command('sendText', { phone: guest, text: 'hi', requestId: guest })
  await settle()
  const before = sent.length
  // The session learns of it only when the transport has closed
  socket.end()
  await settle()
  const replies = sent.slice(before).map(({ payload }) => payload)
  expect(replies).toEqual(Array.from({ length: 10 }, (_, at) => ({ ...NOT_CONNECTED, requestId: 20 + at })))
  expect(await ask('sendText', ORDER)).toEqual(NOT_CONNECTED)
  expect(await ask('checkOnWA', { phones: ['972'] })).toEqual(NOT_CONNECTED)
})

it('"checkOnWA" matches only the complete phone number, and fails when the service does not answer', async () => {
  const { ask, socket } = await connected()
  socket.answers.onWhatsApp = () => [{ jid: '97250:3@s.whatsapp.net', exists: true }]
  expect(await ask('checkOnWA', { phones: ['+97250', 97250, '9725', ''], requestId: 'a' })).toEqual({
    map: { 97250: true, 9725: false, '': false },
    requestId: 'a',
  })
  socket.answers.onWhatsApp = () => undefined
  expect(await ask('checkOnWA', { phones: ['97250'] })).toEqual({ ok: false, error: 'the service did not answer' })
})

it('fails sends and number checks while not connected', async () => {
  const { command, last } = boot()
  for (const name of ['sendText', 'sendImage', 'checkOnWA']) command(name, { requestId: name })
  await settle()
  expect(last('check-result')).toEqual({ ...NOT_CONNECTED, requestId: 'checkOnWA' })
  expect(last('send-result')).toEqual({ ...NOT_CONNECTED, requestId: 'sendImage' })
})
