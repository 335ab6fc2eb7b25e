import { expect, it } from 'vitest'
import { connected } from './test-runtime'

it('finds and invites a guest however the number is written, and answers under the number as given', async () => {
  const { ask, socket } = await connected()
  const jid = '972500000000@s.whatsapp.net'
  const asked: unknown[] = []
  socket.answers.onWhatsApp = (...numbers) => {
    asked.push(...numbers)
    return [{ jid, exists: true }]
  }
  /** The user part of the address that each stands for. */
  const written = {
    '+972 50-000-0000': '972500000000',
    '\u200e+972\u00a050\u2011000\u20110000\u202c': '972500000000',
    '(972) [50].000.0000': '972500000000',
    '+972 (0)50-0000000': '972500000000',
    '+972.50.000.000.0': '972500000000',
    '972500000000.0\u00a0\u200e': '972500000000',
    '+972500000000.00': '972500000000',
    '97250000.0000': '972500000000',
    '00972500000000': '972500000000',
    "'972500000000": '972500000000',
    '972500000000@c.us': '972500000000',
    '++972500000000': '+972500000000',
    'tel:972500000000': 'tel',
    'Aunt Rina': 'AuntRina',
  }
  const phones = Object.keys(written)
  const users = Object.values(written)
  expect(await ask('checkOnWA', { phones })).toEqual({
    map: Object.fromEntries(phones.map((phone, at) => [phone.replace(/^\+/, ''), users[at] === '972500000000'])),
  })
  expect(asked).toEqual(Array(11).fill('972500000000'))

  const addressed: unknown[] = []
  socket.answers.sendMessage = (id, to) => {
    addressed.push(to)
    socket.ack(id as string)
  }
  for (const phone of phones) await ask('sendText', { phone, text: 'hi' })
  expect(addressed).toEqual(users.map(user => `${user}@s.whatsapp.net`))
})
