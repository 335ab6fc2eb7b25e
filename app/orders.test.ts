/*
 * Checks that an invitation ordered again neither reaches a guest twice nor gets lost. The tests
 * order through the command channel, let the scripted socket ack, refuse, fail or stay silent, and
 * then order the same again. The message ids tell the outcome: the same id means a resumed order,
 * a new one an invitation of its own, and no further id an answer without sending. Several tests
 * also reconnect or log out in between, since orders outlive a socket but not an account.
 */
import { getEventListeners } from 'node:events'
import { readFile } from 'node:fs/promises'
import { expect, it, vi } from 'vitest'
import { type Order, waitForAnswer } from './orders'
import type { ScriptedSocket } from './test-engine'
import { advanceTime, connected, currentSocket, OK, ORDER, SEND_FAILURES, settle, unanswered } from './test-runtime'

/** The reply to an order that was sent as an invitation of its own, not as the first one again. */
const NEW = { ok: true, messageId: expect.not.stringMatching(/^ID1$/) }
/**
 * Rejects inside `sendMessage`, so `hasLeft` stays false, unlike after `unanswered`.
 */
const failUpload = () => Promise.reject(new Error('no upload'))
/** What the runtime would resend after a guest's retry receipt. */
const keptFor = (id: string, phone = 972) => {
  const remoteJid = `${phone}@s.whatsapp.net`
  return currentSocket().config.getMessage({ id, remoteJid }, [remoteJid])
}
/** Closes the connection, and returns the socket that the runtime reconnects with. */
const reconnect = async () => {
  currentSocket().close(428)
  await settle()
  // Waits out the 4 s that the runtime pauses before it reconnects.
  await advanceTime(4000)
  currentSocket().open()
  return currentSocket()
}

it('an ack that arrived while the process was suspended counts after the timeout', async () => {
  vi.useRealTimers()
  const order: Order = { idempotencyKey: '', messageId: 'ID1', hasLeft: true }
  // Of the 1100 ms, the first timer takes 100 and the final one 1000.
  const wait = waitForAnswer(order, new AbortController().signal, 1100)
  readFile(import.meta.filename).then(() => {
    order.answer = {}
  })
  // Blocks the whole thread for 1200 ms, past the full timeout. On waking, only the 100 ms timer
  // is due, and the file read can finish during the second that follows. A single timer of 1100 ms
  // could fire before the read had set the answer.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1200)
  await wait
  expect(order.answer).toEqual({})
})

// The last column tells whether the message may still be on its way. Only then does the retry need
// the same id; a refusal or a confirmation ends the order.
it.each<[string, (socket: ScriptedSocket) => unknown, boolean]>([
  ['never acked reuses its message id', unanswered, true],
  ['rejected by the engine reuses its message id', failUpload, true],
  ['confirmed gets a new message id', socket => socket.ack('ID1'), false],
  ['refused by the service gets a new message id', socket => socket.ack('ID1', '463'), false],
  [
    'refused by the service after it was reported as failed gets a new message id',
    socket => void setTimeout(() => socket.ack('ID1', '463'), 71_000),
    false,
  ],
])('a repeated order that was %s', async (_, firstSend, keepsId) => {
  const { command, ask, socket } = await connected()
  socket.answers.sendMessage = () => firstSend(socket)
  command('sendText', ORDER)
  // Long enough for the order to time out and for the refusal after 71 s to arrive, which has to
  // remove the order from those kept for a retry.
  await advanceTime(80_000)
  socket.answers = {}
  // The "+" is stripped before orders are compared, so this spelling still matches the first
  // order.
  const again = await ask('sendText', { ...ORDER, phone: '+972' })
  expect(again).toEqual({ ok: true, messageId: socket.messageIds[1] })
  expect(again?.messageId === 'ID1').toBe(keepsId)
  // The reply above reached the page and closed the order, so this one is sent instead of being
  // answered from memory.
  expect(await ask('sendText', ORDER)).toEqual({ ok: true, messageId: socket.messageIds[2] })
})

it('orders that differ in number, text, picture or command are invitations of their own', async () => {
  const { ask, socket } = await connected()
  const order = { ...ORDER, imageBase64: 'AAAA' }
  // The failed order stays open under ID1, so each variation below could wrongly resume it.
  socket.answers.sendMessage = failUpload
  await ask('sendImage', order)
  socket.answers = {}
  for (const other of [{ phone: '973' }, { text: 'ho' }, { imageBase64: 'AAAB' }]) {
    expect(await ask('sendImage', { ...order, ...other })).toEqual(NEW)
  }
  expect(await ask('sendText', order)).toEqual(NEW)
  await ask('setImage', order)
  // The cached picture equals the one of the first order, so this resumes it: the picture's
  // content counts, not the way it was handed over.
  expect(await ask('sendImage', { ...ORDER, useCachedImage: true })).toEqual(OK)
})

it('an order repeated before its reply is sent once, and both get the reply', async () => {
  const { command, sent, socket } = await connected()
  // The ack takes a second, so the second round of orders arrives while the first still waits.
  socket.answers.sendMessage = id => void setTimeout(() => socket.ack(id as string), 1000)
  for (const time of [1, 2]) {
    for (let phone = 0; phone < 50; phone++) command('sendText', { phone, text: 'hi', requestId: `${time}: ${phone}` })
  }
  await advanceTime(3000)
  expect(socket.messageIds).toHaveLength(50)
  const replies = sent.filter(({ name, payload }) => name === 'send-result' && payload.ok)
  // 50 guests ordered twice make 100 request ids, and each must get its own reply although only 50
  // messages were sent.
  expect(new Set(replies.map(({ payload }) => payload.requestId)).size).toBe(100)
})

it.each<[string, () => unknown, string[]]>([
  ['confirms a repeated order, which sends nothing', unanswered, []],
  [
    'does not confirm an order whose send failed: it is sent again, to be stored for retry receipts',
    failUpload,
    ['ID1'],
  ],
])('a late receipt %s', async (_, firstSend, sentAgain) => {
  const { ask, socket } = await connected()
  socket.answers.sendMessage = firstSend
  await ask('sendText', ORDER)
  const next = await reconnect()
  // The receipt comes on a later socket than the send. It is recorded in both rows, but settles
  // the order only if the send had resolved: `finalAnswer` ignores it while `hasLeft` is false.
  next.receipt('ID1')
  expect(await ask('sendText', ORDER)).toEqual(OK)
  expect(next.messageIds).toEqual(sentAgain)
  // Holds in both rows: in the first the content was stored by the first send, in the second by
  // the repeated one.
  expect(await keptFor('ID1')).toEqual({ text: 'hi' })
  expect(await ask('sendText', ORDER)).toEqual(NEW)
})

it.each(SEND_FAILURES)('a repeated order gets the reply that the page missed when "send" %s', async (_, closed) => {
  const { command, ask, page, socket } = await connected()
  // The message goes out and is acked, but the reply fails to reach the page.
  const orderInVain = async () => {
    page.closed = closed
    command('sendText', ORDER)
    await settle()
    page.closed = undefined
  }
  await orderInVain()
  // This repeat is answered from the kept order, and its reply is lost too, which must not close
  // the order.
  await orderInVain()
  const next = await reconnect()
  expect(await ask('sendText', ORDER)).toEqual(OK)
  expect([socket.messageIds, next.messageIds]).toEqual([['ID1'], []])

  // A refused order is not kept, even when its reply is lost, so the next request sends a second
  // message on this socket.
  next.answers.sendMessage = id => next.ack(id as string, '463')
  await orderInVain()
  next.answers = {}
  expect(await ask('sendText', ORDER)).toEqual({ ok: true, messageId: next.messageIds[1] })

  // Leaves a confirmed order whose reply was lost. The logout has to clear it, or the next account
  // would answer "ok" for a message it never sent.
  await orderInVain()
  await ask('stop', { logout: true })
  await ask('start')
  currentSocket().open()
  await ask('sendText', ORDER)
  expect(currentSocket().messageIds).toHaveLength(1)
})

it('a repeated order counts as done when one of its replies reaches the page and the other is lost later', async () => {
  const { command, ask, page, socket } = await connected()
  const losses: (() => void)[] = []
  const loseOne = () => {
    page.closed = () => {
      // Resets itself when called, so one reply stays pending until the test rejects it, and later
      // ones get through.
      page.closed = undefined
      return new Promise((_, reject) => losses.push(() => reject(new Error('no page'))))
    }
  }
  loseOne()
  command('sendText', ORDER)
  await settle()
  // The order is confirmed but its first reply is still pending, so it is answered without
  // sending, and this delivered reply closes it.
  expect(await ask('sendText', ORDER)).toEqual(OK)
  // The late loss must not bring the closed order back: `close` keeps only an order that is still
  // under way.
  losses.pop()?.()
  await settle()
  expect(await ask('sendText', ORDER)).toEqual({ ok: true, messageId: socket.messageIds[1] })

  loseOne()
  for (const _ of [1, 2]) command('sendText', ORDER)
  await settle()
  losses.pop()?.()
  // Index 2 is the one message for the two orders above, so index 3 proves that a new one was
  // sent.
  expect(await ask('sendText', ORDER)).toEqual({ ok: true, messageId: socket.messageIds[3] })
})

it('a repeated order counts as done when one of its replies reaches the page and the other was lost before', async () => {
  const { command, ask, page, socket } = await connected()
  const replies: { deliver: () => void; lose: () => void }[] = []
  page.closed = () =>
    new Promise<void>((resolve, reject) => {
      replies.push({ deliver: resolve, lose: () => reject(new Error('no page')) })
    })
  for (const _ of [1, 2]) {
    command('sendText', ORDER)
    await settle()
  }
  page.closed = undefined
  // The loss moves the order to those kept for a retry; the delivery after it has to remove it
  // from there.
  replies[0]?.lose()
  await settle()
  replies[1]?.deliver()
  await settle()
  expect(socket.messageIds).toEqual(['ID1'])
  expect(await ask('sendText', ORDER)).toEqual(NEW)
})

it('when sending an order again fails, its first message can still be resent, and confirmed by a receipt', async () => {
  const { ask, socket } = await connected()
  socket.answers.sendMessage = unanswered
  await ask('sendText', ORDER)
  const next = await reconnect()
  next.answers.sendMessage = failUpload
  expect(await ask('sendText', ORDER)).toEqual({ ok: false, error: 'no upload' })
  // The failed retry used the same id, and must not overwrite or drop the content stored by the
  // first send.
  expect(await keptFor('ID1')).toEqual({ text: 'hi' })

  // The receipt arrives during an attempt that then fails. It still counts, because the first
  // attempt had set `hasLeft`.
  next.answers.sendMessage = () => {
    next.receipt('ID1')
    return failUpload()
  }
  expect(await ask('sendText', ORDER)).toEqual(OK)
})

it.each<[string, (socket: ScriptedSocket, id: string) => unknown]>([
  ['never left', failUpload],
  ['were refused', (socket, id) => socket.ack(id, '463')],
])(
  '2,100 orders that %s evict no order that may have arrived, and remove their timers and listeners',
  async (_, send) => {
    const { command, ask, socket } = await connected()
    socket.answers.sendMessage = unanswered
    command('sendText', ORDER)
    // Lets the first order time out, so that it is among the failed ones when 2,100 others, more
    // than the limit of 2,000, come in.
    await advanceTime(70_000)
    socket.answers.sendMessage = id => send(socket, id as string)
    for (let guest = 0; guest < 2100; guest++) command('sendText', { phone: guest, text: 'ho' })
    await settle()
    // The session's own listener stays
    expect([vi.getTimerCount(), getEventListeners(socket.ended, 'abort').length]).toEqual([0, 1])
    // The stored content has a limit of 2,000 as well, and must not be pushed out either.
    expect(await keptFor('ID1')).toEqual({ text: 'hi' })
    socket.answers = {}
    expect(await ask('sendText', ORDER)).toEqual(OK)
  },
)

it('keeps the message ids of the last 2,000 failed orders', async () => {
  const { command, ask, socket } = await connected()
  socket.answers.sendMessage = failUpload
  // Guests 0 to 2000 make 2,001 orders, one too many, so the oldest, guest 0 with ID1, is evicted.
  for (let guest = 0; guest <= 2000; guest++) command('sendText', { phone: guest, text: 'hi' })
  await settle()
  socket.answers = {}
  expect(await ask('sendText', { phone: 0, text: 'hi' })).toEqual(NEW)
  expect(await ask('sendText', { phone: 1, text: 'hi' })).toEqual({ ok: true, messageId: 'ID2' })
})

it('after a logout the next account reuses no message id or upload, and resends no content, of the last one', async () => {
  const { command, ask, socket } = await connected()
  const phones = Array.from({ length: 25 }, (_, guest) => 972 + guest)
  // The first send resolves at once and the others after a second, so that the logout can meet
  // both stored and pending content.
  socket.answers.sendMessage = id => id === 'ID1' || new Promise(resolve => setTimeout(resolve, 1000))
  for (const phone of phones) await ask('sendText', { phone, text: 'hi' })
  await ask('stop', { logout: true })
  await ask('start')
  // A send still pending at the logout resolves by now, and its content must not be stored any
  // more.
  await advanceTime(1000)
  const next = currentSocket()
  next.open()
  for (const [at, id] of socket.messageIds.entries()) {
    expect(await keptFor(id, phones[at])).toBeUndefined()
  }
  for (const phone of phones) command('sendText', { phone, text: 'hi' })
  await settle()
  expect(next.messageIds.filter(id => !socket.messageIds.includes(id))).toHaveLength(phones.length)
  // Uploads are cached per account, so the new socket has to get another cache object.
  expect(next.mediaCaches[0]).not.toBe(socket.mediaCaches[0])
})
