/*
 * Runs the runtime inside the test's own process, driven through a scripted channel, against a
 * local service that plays the phones. A guest with two devices loses its sessions, so that a
 * message arrives unreadable on both, and then asks for it again under both of the host's
 * addresses. Requests that must be refused follow, and the number of messages the service has
 * received must not grow.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { startRuntime } from '../app/main'
import { scriptedChannel } from '../app/test-engine'
import { eventually } from '../dev/eventually'
import { startService } from '../dev/service'
import type { RetryOptions } from '../dev/service/retry-receipts'

vi.mock('../app/host')

/** Advances the clocks. This reaches the runtime because it runs in the test's process. */
function advanceClocks(ms: number): void {
  // Both clocks move by the same amount. The original function is bound before the spy takes its
  // place, or the mock would call itself without end.
  for (const clock of [Date, performance]) {
    const now = clock.now.bind(clock)
    vi.spyOn(clock, 'now').mockImplementation(() => now() + ms)
  }
}

it('sends an invitation again to each device of the guest that asks for it, and to nobody else', async () => {
  const service = await startService()
  // The runtime is no child process that could be handed an environment, so the service's settings
  // go into this process's own, before the start.
  for (const [name, value] of Object.entries(service.environment)) vi.stubEnv(name, value)
  const place = mkdtempSync(join(tmpdir(), 'phone-'))
  const { channel, sent, command } = scriptedChannel()
  startRuntime(channel, join(place, 'app', 'runtime'))
  // Searches everything sent since the start, so a message that came before the call is found too,
  // and the earliest match wins. That is why the two sends below carry different request ids.
  const untilSent = (wanted: object) =>
    eventually(() => {
      const message = sent.find(({ payload }) =>
        Object.entries(wanted).every(([name, value]) => payload[name] === value),
      )
      if (!message) throw new Error(`not sent yet: ${JSON.stringify(wanted)}`)
      return message.payload
    })

  const host = service.addAccount({ phone: '972501234567' })
  const guest = service.addAccount({ phone: '972500000001', devices: 2 })
  const stranger = service.addAccount({ phone: '972500000002' })
  command('start')
  const { qrDataUrl } = await untilSent({ state: 'qr' })
  const linked = await host.scan(qrDataUrl as string)
  await untilSent({ state: 'connected' })

  // The guest's devices establish sessions with the host, then lose them
  command('sendText', { phone: guest.phone, text: 'Save the date', requestId: 1 })
  // One message read on two devices makes two readings.
  await guest.untilRead(2)
  for (const device of [0, 1]) guest.loseSessions(device)
  command('sendText', { phone: guest.phone, text: 'Anna and Levi are getting married', requestId: 2 })
  const { messageId } = await untilSent({ requestId: 2 })
  // The same id twice: one failed reading for each of the two devices.
  await eventually(() => expect(guest.unreadable.map(({ id }) => id)).toEqual([messageId, messageId]))

  const id = messageId as string
  const hostByPhoneNumber = `${host.phone}:${linked.number}@s.whatsapp.net`
  const hostByLid = host.lid!.replace('@', `:${linked.number}@`)
  const readings = () => guest.read.filter(reading => reading.id === id).map(({ device }) => device)
  // Requests go one at a time: the wait ends when this device has read the message exactly once
  // more than before, so a second copy that is already there fails it.
  async function askForRetry(device: number, from: string, options?: RetryOptions) {
    const before = readings().filter(reader => reader === device).length
    guest.askAgain({ device, id, from }, options)
    await eventually(() => expect(readings().filter(reader => reader === device)).toHaveLength(before + 1))
  }
  await askForRetry(1, hostByPhoneNumber)
  await askForRetry(0, hostByPhoneNumber)
  await askForRetry(0, hostByLid)
  await askForRetry(1, hostByLid)
  // Ten minutes pass on the runtime's clocks before the requests with a count of 2 and 3.
  advanceClocks(600_000)
  await askForRetry(0, hostByPhoneNumber, { count: 2, withKeys: true })
  await askForRetry(1, hostByPhoneNumber, { count: 2 })
  await askForRetry(1, hostByLid, { count: 3, withKeys: true })

  const sentSoFar = service.received('message').length
  const reply = await guest.write(host, { conversation: 'We will come' })
  await service.untilReceived('receipt')
  // Three requests that must bring no message: for an id the guest itself wrote, from an account
  // the message was not sent to, and for the right id but in a group.
  guest.askAgain({ device: 0, id: reply, from: hostByPhoneNumber })
  stranger.askAgain({ device: 0, id, from: hostByPhoneNumber })
  const group = service.addGroup({ subject: 'Neighbours', members: [host, guest, stranger] })
  guest.askAgain({ device: 0, id, from: hostByPhoneNumber, group: group.jid })
  const answered = () => service.received('ack').filter(ack => ack?.attrs.type === 'retry')
  // Seven requests answered above and three refused make ten. Waiting for all the acks means that
  // the messages are counted after the refused requests were handled.
  await eventually(() => expect(answered()).toHaveLength(10))
  expect(service.received('message')).toHaveLength(sentSoFar)

  command('stop')
  await untilSent({ ok: true })
  expect(service.complaints).toEqual([])
  await service.stop()
  rmSync(place, { recursive: true })
})
