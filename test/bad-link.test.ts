import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PNG } from 'pngjs'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { type Payload, type RuntimeProcess, startRuntimeProcess } from '../dev/runtime-process'
import { type Account, type Service, startService } from '../dev/service'

const NOT_CONFIRMED = 'the service did not confirm the message'
const NOT_CONNECTED = 'WhatsApp לא מחובר'

let service: Service
let place: string
let runtime: RuntimeProcess
let host: Account
beforeEach(async () => {
  service = await startService()
  host = service.addAccount({ phone: '972501234567' })
  place = mkdtempSync(join(tmpdir(), 'phone-'))
  runtime = startRuntimeProcess(place, service.environment)
  await runtime.event('boot')
  await runtime.pair(host)
})
afterEach(async () => {
  await runtime.kill()
  await service.stop()
  rmSync(place, { recursive: true })
  expect(service.complaints).toEqual([])
})

const newGuests = (count: number) =>
  Array.from({ length: count }, (_, at) => service.addAccount({ phone: `${972500000000 + at}` }))

/** Orders over a connection that loses the stanzas, or only their acks, and drops after `count` of them. */
async function onFailingConnection(count: number, lost: boolean, order: () => Promise<Payload>[]) {
  const endFault = service.silence('message', { lost })
  const allArrived = service.untilReceived('message', service.received('message').length + count)
  const replies = Promise.all(order())
  await allArrived
  const reconnected = runtime.event('ready')
  service.connection?.cut()
  endFault()
  return { replies: await replies, reconnected }
}

it.each([
  ['stanzas', true],
  ['acks', false],
])('a connection loses %s and drops: repeated orders reach each guest under one message id', async (_, lost) => {
  const guests = newGuests(40)
  const imageBase64 = PNG.sync.write(new PNG({ width: 64, height: 48 })).toString('base64')
  const inviteAll = () =>
    guests.map(({ phone }, at) => runtime.ask(at % 2 ? 'sendImage' : 'sendText', { phone, text: 'Come!', imageBase64 }))

  const { replies, reconnected } = await onFailingConnection(20, lost, inviteAll)
  expect(replies.map(({ error }) => error)).toEqual(guests.map((_, at) => (at < 20 ? NOT_CONFIRMED : NOT_CONNECTED)))
  await reconnected

  const again = await Promise.all(inviteAll())
  for (const [at, guest] of guests.entries()) {
    const copies = at < 20 && !lost ? 2 : 1
    expect(again[at]?.ok).toBe(true)
    expect((await guest.untilRead(copies)).map(({ id }) => id)).toEqual(Array(copies).fill(again[at]?.messageId))
  }
  expect([host, ...guests].flatMap(({ unreadable }) => unreadable)).toEqual([])
})

it('a receipt on the next connection confirms an invitation without an ack; a retry receipt resends it', async () => {
  const [anna, levi] = newGuests(2) as [Account, Account]
  const inviteBoth = () => [anna, levi].map(({ phone }) => runtime.ask('sendText', { phone, text: 'Come!' }))
  const { replies, reconnected } = await onFailingConnection(2, false, inviteBoth)
  expect(replies.map(({ error }) => error)).toEqual([NOT_CONFIRMED, NOT_CONFIRMED])

  const [[forAnna], [forLevi]] = await Promise.all([anna.untilRead(1), levi.untilRead(1)])
  anna.confirm(forAnna!)
  levi.askAgain(forLevi!)
  await reconnected
  const [, resent] = await levi.untilRead(2)
  expect(resent).toMatchObject({ id: forLevi?.id, message: { extendedTextMessage: { text: 'Come!' } } })

  expect(await Promise.all(inviteBoth())).toMatchObject([
    { ok: true, messageId: forAnna?.id },
    { ok: true, messageId: forLevi?.id },
  ])
  expect(service.received('message')).toHaveLength(3)
})
