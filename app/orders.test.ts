import { readFile } from 'node:fs/promises'
import { expect, it } from 'vitest'
import { type Order, waitForAnswer } from './orders'

it('an answer that came while the process was stopped is still in time', async () => {
  const order: Order = { fingerprint: '', messageId: 'ID1', hasLeft: true }
  const wait = waitForAnswer(order, new AbortController().signal, 1100)
  readFile(import.meta.filename).then(() => {
    order.answer = {}
  })
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1200)
  await wait
  expect(order.answer).toEqual({})
})
