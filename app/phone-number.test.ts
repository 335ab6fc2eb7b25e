/*
 * Checks that the many spellings of one phone number lead to the same guest, both in the runtime
 * and in the example code of the documentation. One table maps each spelling to the user part
 * expected in the address. Spellings that don't yield the guest's number show what must stay as it
 * is instead of being turned into a stranger's number.
 */
import { readFileSync } from 'node:fs'
import { runInNewContext } from 'node:vm'
import { expect, it } from 'vitest'
import { connected } from './test-runtime'

const GUEST = '972500000000'
/** Numbers as hosts write them, each with the user part of the address that it stands for. */
const WRITTEN = {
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
  '+972 50/0000000': '972500000000',
  '+972/50/000.00.00': '972500000000',
  '+972 50-000000/0': '97250000000/0',
  '972500000000@c.us': '972500000000',
  '++972500000000': '+972500000000',
  'tel:972500000000': 'tel',
  'Aunt Rina': 'AuntRina',
}

it('finds and invites a guest however the number is written, and answers under the number as given', async () => {
  const { ask, socket } = await connected()
  const jid = `${GUEST}@s.whatsapp.net`
  const asked: unknown[] = []
  socket.answers.onWhatsApp = (...numbers) => {
    asked.push(...numbers)
    return [{ jid, exists: true }]
  }
  const phones = Object.keys(WRITTEN)
  const users = Object.values(WRITTEN)
  // The reply's keys are the numbers as given, less one leading "+": "++972500000000" comes back
  // as "+972500000000".
  expect(await ask('checkOnWA', { phones })).toEqual({
    map: Object.fromEntries(phones.map((phone, at) => [phone.replace(/^\+/, ''), users[at] === GUEST])),
  })
  // Of the 17 spellings 13 yield the guest's number. The other four still contain more than
  // digits, so they are reported as false without a lookup.
  expect(asked).toEqual(Array(13).fill(GUEST))

  const addressed: unknown[] = []
  socket.answers.sendMessage = (id, to) => {
    addressed.push(to)
    socket.ack(id as string)
  }
  for (const phone of phones) await ask('sendText', { phone, text: 'hi' })
  expect(addressed).toEqual(users.map(user => `${user}@s.whatsapp.net`))
})

it("the example code in docs/web-page.md turns all spellings of a guest's number into one", () => {
  const [, source] = /```js\n\s*const oneForm = (.*?)```/s.exec(readFileSync('docs/web-page.md', 'utf8')) ?? []
  // The snippet's value is the function itself, so running the text returns `oneForm`.
  const oneForm = runInNewContext(`${source}`)
  const phones = Object.entries(WRITTEN).filter(([, user]) => user === GUEST)
  expect(phones.map(([phone]) => oneForm(phone))).toEqual(phones.map(() => GUEST))
})
