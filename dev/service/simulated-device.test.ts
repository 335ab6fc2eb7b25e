/*
 * Sends stanzas from a phone and its linked device straight to a guest device, without the service
 * between them, and checks which ones it reads and why it rejects the others.
 */
import { expect, it } from 'vitest'
import type { BinaryNode } from '../../lib/WABinary'
import { AwaitableList } from './awaitable-list'
import type { Owner } from './devices'
import { type Failure, type Reading, SimulatedDevice } from './simulated-device'

const person = (phone: string): Owner => ({ name: phone, pn: `${phone}@s.whatsapp.net`, lid: undefined })
const network = { openMedia: () => undefined, send: () => {} }

it('a simulated device rejects a replayed message, and a new session without a device identity', async () => {
  const reports = { read: new AwaitableList<Reading>(), unreadable: new AwaitableList<Failure>() }
  const guest = new SimulatedDevice(person('2'), 0, reports, network)
  const phone = new SimulatedDevice(person('1'), 0, reports, network)
  // Number 7 makes this a linked device, and the phone's key lets it sign its device identity.
  const linked = new SimulatedDevice(person('1'), 7, reports, network, phone.signal.identity.privateKey)

  const write = async (author: SimulatedDevice, conversation: string) => {
    const { content } = await author.compose({ conversation }, conversation, guest.owner.pn, [guest])
    // Outside groups the participants come first, followed by the identity node if the author is a
    // linked device. Lifting the `enc` out of the single `to` yields the stanza as the guest would
    // receive it.
    const [participants, ...identity] = content as BinaryNode[]
    const [to] = participants!.content as BinaryNode[]
    const from = `1:${author.number}@s.whatsapp.net`
    return {
      tag: 'message',
      attrs: { id: conversation, from },
      content: [...(to!.content as BinaryNode[]), ...identity],
    }
  }
  const first = await write(phone, 'first')
  const second = await write(linked, 'second')
  const third = await write(linked, 'third')
  // Keeps the `enc` and drops the identity. The guest has never answered, so this is still a
  // pre-key message, for which the identity is checked.
  const withoutIdentity = { ...third, content: third.content.slice(0, 1) }
  for (const stanza of [second, first, first, withoutIdentity]) guest.deliver(stanza)

  // The guest reads its stanzas one after another and the last one fails, so the second failure
  // means that all four are done.
  await reports.unreadable.untilCount(2)
  expect(reports.read.all.map(({ id }) => id)).toEqual(['second', 'first'])
  expect(reports.unreadable.all.map(({ id, reason }) => `${id}: ${reason}`)).toEqual([
    'first: message with old counter 1 / 0',
    'third: a new session from a linked device without its identity',
  ])
})
