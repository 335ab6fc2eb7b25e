import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { type Account, type Service, startService } from '../../../dev/service'
import type { RetryOptions } from '../../../dev/service/retry-receipts'
import type { SocketConfig } from '../../Types/config'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { WASocket } from '../index'
import { linkHost } from '../sending/test-host'

let service: Service
let host: Account
let guest: Account
let stranger: Account
let socket: WASocket
/** The id of the guest's invitation, which only the retry manager holds. */
let id: string
const getMessage = vi.fn<SocketConfig['getMessage']>()

beforeEach(async () => {
  service = await startService()
  host = service.addAccount({ phone: '4917000001' })
  guest = service.addAccount({ phone: '4917000002', devices: 2 })
  stranger = service.addAccount({ phone: '4917000003', lid: null })
  getMessage.mockReset()
  socket = await (await linkHost(service, host))({ getMessage, retryRequestDelayMs: 0 })
  id = (await socket.sendMessage(guest.pn, { text: 'Come!' }))!.key.id!
  await guest.untilRead(2)
})
afterEach(async () => {
  await socket.end()
  await service.stop()
})

/** Sends a retry receipt, and returns the kinds of stanza that it caused: messages, key requests, USync queries. */
async function askAgain(attrs: BinaryNode['attrs'], moreIds: string[] = []): Promise<string[]> {
  const count = (name: string) => service.received(name).length
  const before = ['message', 'encrypt/key', 'usync/usync'].map(name => ({ name, count: count(name) }))
  const items = moreIds.map(id => ({ tag: 'item', attrs: { id } }))
  const acked = service.untilReceived('ack', count('ack') + 1)
  const content = [{ tag: 'list', attrs: {}, content: items }]
  service.connection!.send({ tag: 'receipt', attrs: { id, type: 'retry', ...attrs }, content })
  await acked
  // The receipt may be acked before its device's keys are requested
  await socket.getAvailablePreKeysOnServer()
  return before.filter(earlier => count(earlier.name) > earlier.count).map(({ name }) => name)
}

test('a message is resent only if the retry receipt names its chat, by PN or LID', async () => {
  const { jid: group } = service.addGroup({ subject: 'Neighbours', members: [host, guest, stranger] })
  const device = `${guest.phone}:1@s.whatsapp.net`
  for (const [attrs, caused] of [
    [{ from: stranger.pn }, []],
    // Not the message, but a session with which the next one can be read
    [{ from: group, participant: guest.pn }, ['encrypt/key']],
    [{ from: stranger.pn, participant: device }, []],
    [{ from: guest.pn, participant: `${stranger.phone}:1@s.whatsapp.net` }, []],
    [{ from: stranger.pn, participant: host.pn, recipient: guest.pn }, []],
  ] as const) {
    expect([attrs, await askAgain(attrs)]).toEqual([attrs, caused])
  }

  expect(await askAgain({ from: guest.lid })).toContain('message')
  expect(await askAgain({ from: host.pn, recipient: guest.lid })).toContain('message')
  await askAgain({ from: guest.lid, id: 'older' })
  expect(getMessage.mock.lastCall?.[0]).toMatchObject({ remoteJid: guest.lid, remoteJidAlt: guest.pn, id: 'older' })
})

test.each(['@c.us', ':1@s.whatsapp.net'])('a message to "<number>%s" is found for a resend', async form => {
  const message = await socket.sendMessage(`${guest.phone}${form}`, { text: 'Come!' })
  await service.untilReceived('message', 2)
  expect(await askAgain({ from: guest.pn, id: message!.key.id! })).toContain('message')
})

test("a stranger's retry receipts for unknown ids are ignored, a contact's renew the session at most five times", async () => {
  const ids = Array.from({ length: 1000 }, (_, at) => `${at}`)
  expect(await askAgain({ from: stranger.pn, id: 'made up' }, ids)).toEqual([])
  const caused: string[] = []
  for (let time = 0; time < 7; time++) {
    caused.push(...(await askAgain({ from: time % 2 ? guest.pn : guest.lid, id: `made up ${time}` }, ids)))
  }
  expect(caused).toEqual(Array(5).fill('encrypt/key'))
})

const QUERY_TIMEOUT_MS = 60_000
test(
  'a retry receipt for an unknown message is acked before the key bundle for a new session arrives',
  async () => {
    service.silence('encrypt/key')
    expect(await askAgain({ from: guest.pn, id: 'forgotten' })).toEqual(['encrypt/key'])
  },
  QUERY_TIMEOUT_MS / 2,
)

test("a retry receipt for an unknown message renews only that device's session and sender key", async () => {
  const group = service.addGroup({ subject: 'Neighbours', members: [host, guest, stranger] })
  await socket.sendMessage(group.jid, { text: 'Hello' })
  await guest.untilRead(4)
  const holders = async () => {
    const { [group.jid]: devices } = await socket.authState.keys.get('sender-key-memory', [group.jid])
    return Object.keys(devices ?? {}).length
  }
  const before = await holders()
  guest.loseSessions(1)
  guest.askAgain({ device: 1, id: 'forgotten', from: socket.user!.lid!, group: group.jid })
  await eventually(async () => expect(await holders()).toBe(before - 1))

  const sent = service.received('message').length
  await socket.sendMessage(group.jid, { text: 'Good night' })
  const copies = getBinaryNodeChild((await service.untilReceived('message', sent + 1)).at(-1), 'participants')
  expect(getBinaryNodeChildren(copies, 'to').map(({ attrs }) => attrs.jid)).toEqual([guest.lid!.replace('@', ':1@')])
  await guest.untilRead(6)
  expect(guest.unreadable).toEqual([])
})

test.each([
  ['a known message', () => askAgain({ from: guest.pn })],
  [
    'a known message listed after an unknown one',
    (time: number) => askAgain({ from: guest.pn, id: `made up ${time}` }, [id]),
  ],
])('repeated retry receipts for %s cause at most two resends and three new sessions', async (_, ask) => {
  const caused: string[] = []
  for (let time = 0; time < 7; time++) caused.push(...(await ask(time)))
  expect(caused.filter(name => name === 'message')).toHaveLength(2)
  expect(caused.filter(name => name === 'encrypt/key')).toHaveLength(3)
})

test.each<[what: string, receipts: (RetryOptions & { isRefused?: false })[]]>([
  ['with keys', [{ withKeys: true }]],
  ['with count 2', [{ count: 2 }]],
  // Only the first of them gets a new session for its count alone: that happens once an hour
  ['that finds an unchanged base key', [{ count: 2, isRefused: false }, { count: 2 }, { count: 3 }]],
])('a retry receipt %s replaces the session, though the server refuses a key bundle', async (_, receipts) => {
  getMessage.mockResolvedValue({ conversation: 'Come!' })
  for (const { isRefused = true, ...options } of receipts) {
    if (isRefused) service.refuse('encrypt/key', 503, { times: 1 })
    guest.loseSessions(1)
    guest.askAgain({ device: 1, id, from: socket.user!.lid! }, options)
    await service.untilReceived('ack', service.received('ack').length + 1)
  }
  const next = await socket.sendMessage(guest.pn, { text: 'See you!' })
  await eventually(() => expect(guest.read.filter(({ id }) => id === next!.key.id)).toHaveLength(2))
})

test.each([0, 1])(
  'device %s reads its invitation at its second retry receipt, if the service refuses the key request for the first',
  async device => {
    const options = { device, id, from: socket.user!.lid! }
    guest.loseSessions(device)
    const accept = service.refuse('encrypt/key', 503)
    guest.askAgain(options)
    await eventually(() => expect(guest.unreadable).toMatchObject([{ device, id }]))
    guest.askAgain(options, { count: 2, withKeys: true })
    await eventually(() => expect(guest.read.filter(reading => reading.device === device)).toHaveLength(2))
    accept()
  },
)

test('a retry receipt from a device without a session costs one key request, also if that is refused', async () => {
  const device = `${guest.phone}:1@s.whatsapp.net`
  await socket.signalRepository.deleteSession([device])
  const before = service.received('encrypt/key').length
  service.refuse('encrypt/key', 503)
  expect(await askAgain({ from: device })).toEqual(['encrypt/key'])
  expect(service.received('encrypt/key')).toHaveLength(before + 1)
})

test('undecryptable messages with its id and requests to our own phone evict no invitation from the retry cache', async () => {
  // The undecryptable messages exhaust the retries of that id
  const content = [{ tag: 'enc', attrs: { type: 'msg' }, content: Buffer.of(0) }]
  for (let time = 0; time < 6; time++) {
    service.connection!.send({ tag: 'message', attrs: { id, from: stranger.pn }, content })
  }
  await service.untilReceived('ack', 6)
  for (let at = 0; at < 512; at++) await socket.sendPeerDataOperationMessage({ placeholderMessageResendRequest: [] })
  await service.untilReceived('message', 513)

  expect(await askAgain({ from: guest.pn })).toContain('message')
})
