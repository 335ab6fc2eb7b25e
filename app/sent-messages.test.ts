/*
 * Checks the store that answers retry receipts: how many messages it keeps, and who may read them.
 * Each request needs both a matching chat and an asking device that belongs to the guest or the
 * host.
 */
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { makeSentMessages } from './sent-messages'

it("keeps the last 2,000 messages for retry receipts, and returns each only to its guest's and the host's devices", async () => {
  const { add, getMessage } = makeSentMessages()
  const host = ['972501234567:1@s.whatsapp.net', undefined]
  // Adds 2,001 messages, so number 0 is evicted and number 1 is the oldest left.
  for (let at = 0; at <= 2000; at++) {
    await add(`${at}`, Promise.resolve({ conversation: `${at}` }), [`${at}@s.whatsapp.net`, ...host])
  }
  const ask = async (id: string, ...asker: string[]) =>
    (await getMessage({ id, remoteJid: '7@lid', remoteJidAlt: `${id}@s.whatsapp.net` }, asker))?.conversation
  expect(await ask('1', '7:3@lid', '1:3@s.whatsapp.net')).toBe('1')
  expect(await ask('2000', '972501234567@s.whatsapp.net')).toBe('2000')
  expect(await ask('1', '2@s.whatsapp.net', '1@lid')).toBeUndefined()
  expect(await getMessage({ id: '1', remoteJid: '9@g.us' }, ['1@s.whatsapp.net'])).toBeUndefined()
  expect(await ask('0', '0@s.whatsapp.net')).toBeUndefined()

  // A retry receipt may arrive before the send has resolved
  add('3000', yieldToEventLoop({ conversation: 'Come!' }), ['3000@s.whatsapp.net'])
  expect(await ask('3000', '3000@s.whatsapp.net')).toBe('Come!')
})
