import { afterAll, beforeAll, expect, test } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { type Account, type Service, startService } from '../../../dev/service'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { WASocket } from '../index'
import { linkHost } from './test-host'

let service: Service
let host: Account
let socket: WASocket

beforeAll(async () => {
  service = await startService()
  host = service.addAccount({ phone: '491', lid: '71' })
  const connect = await linkHost(service, host)
  socket = await connect()
})
afterAll(async () => {
  await socket.end()
  expect(service.complaints).toEqual([])
  await service.stop()
})

test.each(['lid', 'pn'] as const)(
  'in a group that goes by %s, each device gets the key once, and again when it has missed it',
  async addressing => {
    const newGuest = (number: number, devices = 1) =>
      service.addAccount({ phone: `49${number}${addressing.length}`, lid: `7${number}${addressing.length}`, devices })
    const [anna, levi, noa] = [newGuest(2, 2), newGuest(3), newGuest(4)]
    const group = service.addGroup({ subject: 'Party', members: [host, anna, levi], addressing })
    /** Sends to the group, and returns the devices that got the sender key with it. */
    async function say(text: string): Promise<string[]> {
      const message = await socket.sendMessage(group.jid, { text })
      const sent = () => service.received('message').find(stanza => stanza?.attrs.id === message?.key.id)
      await eventually(() => expect(sent()).toBeDefined())
      const copies = getBinaryNodeChildren(getBinaryNodeChild(sent(), 'participants'), 'to')
      return copies.map(({ attrs }) => `${attrs.jid}`)
    }
    const addressOf = (person: Account, device = '') => person[addressing]!.replace('@', `${device}@`)
    const read = ({ read }: Account) =>
      read.map(({ device, message }) => `${device} ${message.extendedTextMessage?.text}`)

    const linked = anna.devices.get(1)!
    linked.keyError = { code: 503, text: 'not now' }
    expect(await say('first')).toEqual([host, anna, levi].map(person => addressOf(person)))
    linked.keyError = undefined
    expect(await say('second')).toEqual([addressOf(anna, ':1')])
    group.members.set(noa, undefined)
    expect(await say('third')).toEqual([addressOf(noa)])
    expect(await say('fourth')).toEqual([])

    await Promise.all([host.untilRead(4), anna.untilRead(7), levi.untilRead(4), noa.untilRead(2)])
    expect(read(noa)).toEqual(['0 third', '0 fourth'])
    const all = ['first', 'second', 'third', 'fourth']
    expect(read(levi)).toEqual(all.map(text => `0 ${text}`))
    expect(read(anna).sort()).toEqual(
      [...all.map(text => `0 ${text}`), ...all.slice(1).map(text => `1 ${text}`)].sort(),
    )
    expect([host, levi, noa].flatMap(({ unreadable }) => unreadable)).toEqual([])

    const [missed] = anna.unreadable
    anna.askAgain(missed!)
    await eventually(() => expect(read(anna)).toContain('1 first'))
    expect(anna.unreadable).toHaveLength(1)
  },
)

test('a group message that is patched per recipient is rejected', async () => {
  const speaker = service.addAccount({ phone: '496' })
  const connect = await linkHost(service, speaker)
  const socket = await connect({ patchMessageBeforeSending: message => [{ recipientJid: host.pn, message }] })
  const group = service.addGroup({ subject: 'Two', members: [speaker, host] })
  await expect(socket.sendMessage(group.jid, { text: 'Come!' })).rejects.toThrow('Per-jid patching')
  await socket.end()
})

test('a message that nobody else in the group could read fails', async () => {
  const guest = service.addAccount({ phone: '495' })
  const group = service.addGroup({ subject: 'Two', members: [host, guest] })
  guest.devices.get(0)!.keyError = { code: 406, text: 'not-acceptable' }
  await expect(socket.sendMessage(group.jid, { text: 'Come!' })).rejects.toThrow('All encryptions failed')
  guest.devices.get(0)!.keyError = undefined
  await socket.sendMessage(group.jid, { text: 'Come!' })
  expect(await guest.untilRead(1)).toMatchObject([{ group: group.jid }])
  expect(guest.unreadable).toEqual([])
})
