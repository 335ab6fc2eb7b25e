/*
 * Runs the guide's script as a function whose parameters take the place of the browser's globals,
 * connected to a real runtime process and a local service. Opening a page replaces the listeners
 * and silences the timers of the page before it, while the stored entries stay, as in a browser.
 * The test interrupts the work in several ways and then compares the states in storage with what
 * the guests have read.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PNG } from 'pngjs'
import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../dev/eventually'
import { type Payload, startRuntimeProcess } from '../dev/runtime-process'
import { type Account, type Reading, startService } from '../dev/service'

const [, script = ''] = /```js\n(.*?)```/s.exec(readFileSync('docs/web-page.md', 'utf8')) ?? []

test("the guide's script invites each guest once, though it misses the first events, the connection and the runtime break off, and another list is opened in between", async () => {
  const service = await startService()
  const host = service.addAccount({ phone: '972501234567' })
  const guests = Array.from({ length: 45 }, (_, at) => service.addAccount({ phone: `${972500000000 + at}` }))
  const place = mkdtempSync(join(tmpdir(), 'phone-'))
  let listeners: Record<string, (payload: Payload) => void> = {}
  // The first ones come while the host is typing the code in another app
  const missed = new Set<unknown>(['connected', 'ready'])
  const startRuntime = () => {
    const started = startRuntimeProcess(place, service.environment)
    started.lines.on('line', line => {
      const { name, payload } = JSON.parse(line)
      // An event goes by its state if it has one, otherwise by its name. Deleting from the set
      // succeeds once for each entry, so the first 'connected' and the first 'ready' are dropped
      // and later ones get through, also after a restart.
      if (!missed.delete(payload.state ?? name)) listeners[name]?.(payload)
    })
    return started
  }
  let runtime = startRuntime()
  onTestFinished(async () => {
    await runtime.kill()
    await service.stop()
    rmSync(place, { recursive: true })
  })

  const stored: Record<string, string> = {}
  const textOf = ({ message: { extendedTextMessage, imageMessage } }: Reading) =>
    extendedTextMessage?.text ?? imageMessage?.caption
  let opened = 0
  /** Opens the page with this list of guests, in place of the page that was open. */
  function openPage(party: string, text: string, phones: string[], picture: string): void {
    // A page's callbacks run only while its number is the latest. When the second page opens,
    // opened becomes 2, and timers that the first page set with own = 1 still fire but do nothing.
    const own = ++opened
    const whileOpen =
      (start: typeof setTimeout | typeof setInterval) =>
      (run: (...values: unknown[]) => void, ms?: number, ...values: unknown[]) =>
        start(() => own === opened && run(...values), ms)
    listeners = {}
    const page = {
      // The variable is read at each call, so after a restart an open page's commands reach the
      // new process.
      send: (name: string, payload: Payload) => runtime.command(name, payload),
      on: (name: string, listener: () => void) => (listeners[name] = listener),
      localStorage: {
        getItem: (key: string) => stored[key] ?? null,
        setItem: (key: string, value: string) => (stored[key] = value),
      },
      guests: phones.map(phone => ({ phone, text })),
      picture,
      show: ({ pairingCode }: { pairingCode?: string }) => pairingCode && host.typeCode(pairingCode),
      // Stands in for the person who is asked whether a message went out: the host's own copies
      // tell, by recipient and text.
      ask: async (order: { phone: string; text: string }) =>
        host.read.some(copy => copy.sentTo === `${order.phone}@s.whatsapp.net` && textOf(copy) === order.text),
      setTimeout: whileOpen(setTimeout),
      setInterval: whileOpen(setInterval),
    }
    // The keys become parameter names, so the script's setTimeout and localStorage are the ones
    // above. The party's name is part of the storage keys, which keeps the two lists' entries
    // apart.
    new Function(...Object.keys(page), script.replace("PARTY = 'party'", `PARTY = '${party}'`))(...Object.values(page))
  }
  // An order with nothing stored yet gives undefined instead of throwing.
  const statesOf = (party: string, count: number) =>
    Array.from({ length: count }, (_, at) => JSON.parse(stored[`${at} of ${party}`] ?? '{}').state)

  const phones = guests.map(({ phone }) => phone)
  const picture = `data:image/png;base64,${PNG.sync.write(new PNG({ width: 64, height: 48 })).toString('base64')}`
  // The last number belongs to no account. It is the 46th order and must end as 'left out'.
  const openParty = () => openPage('party', 'Come!', [...phones, '972509999999'], picture)
  // Ten guests' messages arrive, but are never confirmed: in both lists the host has to be asked about them
  const unconfirmed = guests.slice(0, 10).map(({ pn }) => pn)
  service.silence(({ tag, attrs }) => tag === 'message' && unconfirmed.includes(attrs.to ?? ''))
  service.cut('message', { lost: true })
  openParty()
  await host.untilRead(1)
  openPage('reminder', 'Do come!', phones.slice(0, 5), '')
  // The party's page has given 40 orders
  await host.untilRead(40 + 5)
  // The first ten of the 40 are the unconfirmed ones, which leaves 30. Answers that come after the
  // second page opened reach that page's listeners alone.
  await eventually(() => expect(statesOf('party', 40).slice(10)).toEqual(Array(30).fill('invited')))
  await runtime.kill()
  runtime = startRuntime()
  // All five of these guests are among the ten whose messages are never confirmed, so 'invited'
  // has to come from asking the host.
  await eventually(() => expect(statesOf('reminder', 5)).toEqual(Array(5).fill('invited')))

  openParty()
  await eventually(() => expect(statesOf('party', 46)).toEqual([...guests.map(() => 'invited'), 'left out']))
  // Keyed by message id, so a message read twice counts once, while a second invitation under a
  // new id would show up as an extra entry.
  const messagesTo = ({ read }: Account) =>
    Object.fromEntries(read.map(reading => [reading.id, [textOf(reading), reading.message.imageMessage?.mimetype]]))
  const invitation = ['Come!', 'image/png']
  const reminder = ['Do come!', undefined]
  expect(guests.map(guest => Object.values(messagesTo(guest)))).toEqual(
    guests.map((_, at) => (at < 5 ? [invitation, reminder] : [invitation])),
  )
  expect(service.complaints).toEqual([])
})
