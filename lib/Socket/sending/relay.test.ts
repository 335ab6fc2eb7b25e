import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { type Account, type Group, type Service, startService } from '../../../dev/service'
import type { AnyMessageContent } from '../../Types/message-content'
import { Jimp } from '../../Utils/media/jimp'
import type { BinaryNode } from '../../WABinary/types'
import type { WASocket } from '../index'
import type { RelayMessageOptions } from './outgoing'
import { linkHost, newAuth } from './test-host'

let service: Service
let host: Account
let guest: Account
let group: Group
let socket: WASocket
const auth = newAuth()

beforeAll(async () => {
  service = await startService()
  host = service.addAccount({ phone: '491', lid: '71' })
  guest = service.addAccount({ phone: '492', lid: '72' })
  group = service.addGroup({ subject: 'Party', members: [host, guest], expiration: 86_400 })
  const connect = await linkHost(service, host, auth)
  socket = await connect()
})
afterAll(async () => {
  await socket.end()
  expect(service.complaints).toEqual([])
  await service.stop()
})

/** What the service sees of a stanza: everything but the encrypted bytes. */
function outline({ tag, attrs, content }: BinaryNode): string {
  const values = Object.entries(attrs).map(([name, value]) => ` ${name}=${value}`)
  const children = Array.isArray(content) ? content.map(outline).join('\n').replaceAll(/^/gm, '  ') : ''
  return `${tag}${values.join('')}${children && `\n${children}`}`
}

async function stanzaOf(send: Promise<unknown>): Promise<string> {
  const before = service.received('message').length
  await send
  return outline((await service.untilReceived('message', before + 1)).at(-1)!)
}
const say = (to: string, content: AnyMessageContent) => stanzaOf(socket.sendMessage(to, content, { messageId: 'ID' }))
const resend = (to: string, device: string) => {
  const participant = { jid: device, count: 2 }
  return stanzaOf(socket.relayMessage(to, { conversation: 'Come!' }, { messageId: 'ID', participant }))
}

test('a person gets a copy for each device, and so does the host', async () => {
  expect(await say(guest.pn, { text: 'Come!' })).toMatchInlineSnapshot(`
    "message id=ID to=492@s.whatsapp.net type=text
      participants
        to jid=491@s.whatsapp.net
          enc v=2 type=pkmsg
        to jid=492@s.whatsapp.net
          enc v=2 type=pkmsg
      device-identity
      reporting
        reporting_token v=2"
  `)

  // Once they have replied, there is no "pkmsg" and so no device-identity
  await guest.untilRead(1)
  await guest.write(host, { conversation: 'Yes!' })
  await host.write(host, { conversation: 'Good' })
  await service.untilReceived('receipt', 2)
  await eventually(async () => expect(await auth.keys.get('tctoken', ['72@lid'])).toHaveProperty(['72@lid', 'token']))
  const image = await new Jimp({ width: 64, height: 48 }).getBuffer('image/jpeg')
  expect(await say(guest.pn, { image })).toMatchInlineSnapshot(`
    "message id=ID to=492@s.whatsapp.net type=media
      participants
        to jid=491@s.whatsapp.net
          enc v=2 type=msg mediatype=image
        to jid=492@s.whatsapp.net
          enc v=2 type=msg mediatype=image
      reporting
        reporting_token v=2
      tctoken"
  `)
  // Wrapped media has the type "media", but no mediatype
  expect(await say(guest.pn, { image, viewOnce: true })).toMatch(/ type=media(?!.*mediatype)/s)
  const key = { remoteJid: guest.pn, id: 'ID' }
  expect(await say(guest.pn, { react: { text: '!', key } })).toMatchInlineSnapshot(`
    "message id=ID to=492@s.whatsapp.net type=reaction
      participants
        to jid=491@s.whatsapp.net
          enc v=2 type=msg decrypt-fail=hide
        to jid=492@s.whatsapp.net
          enc v=2 type=msg decrypt-fail=hide
      tctoken"
  `)

  expect(await resend(guest.pn, guest.pn)).toMatchInlineSnapshot(`
    "message id=ID to=492@s.whatsapp.net type=text device_fanout=false
      enc v=2 type=msg count=2
      participants
        to jid=492@s.whatsapp.net
          enc v=2 type=msg
      device-identity"
  `)
  expect(await resend(guest.pn, host.pn)).toMatchInlineSnapshot(`
    "message id=ID to=491@s.whatsapp.net type=text device_fanout=false recipient=492@s.whatsapp.net
      enc v=2 type=msg count=2
      participants
        to jid=491@s.whatsapp.net
          enc v=2 type=msg
      device-identity"
  `)
})

test("a request to the host's phone is encrypted for that device only", async () => {
  const stanza = await stanzaOf(socket.sendPeerDataOperationMessage({}))
  expect(stanza.replace(/id=\w+/, 'id=ID')).toMatchInlineSnapshot(`
    "message id=ID to=491@s.whatsapp.net type=text category=peer push_priority=high_force
      enc v=2 type=msg
      meta appdata=default"
  `)
})

test('a group gets one copy for all, and the key to it once', async () => {
  expect(await say(group.jid, { text: 'Come!' })).toMatchInlineSnapshot(`
    "message id=ID to=120363000000000001@g.us type=text expiration=86400 addressing_mode=lid
      enc v=2 type=skmsg
      participants
        to jid=71@lid
          enc v=2 type=msg
        to jid=72@lid
          enc v=2 type=msg
      reporting
        reporting_token v=2"
  `)
  expect(await say(group.jid, { text: 'Come!' })).toMatchInlineSnapshot(`
    "message id=ID to=120363000000000001@g.us type=text expiration=86400 addressing_mode=lid
      enc v=2 type=skmsg
      reporting
        reporting_token v=2"
  `)
  expect(await resend(group.jid, guest.lid!)).toMatchInlineSnapshot(`
    "message id=ID to=120363000000000001@g.us type=text participant=72@lid
      enc v=2 type=msg count=2
      participants
        to jid=72@lid
          enc v=2 type=msg
      device-identity"
  `)
})

test('a status is sent only to the recipients in statusJidList', async () => {
  const status = 'status@broadcast'
  const options = { messageId: 'ID', statusJidList: [guest.pn] }
  expect(await stanzaOf(socket.sendMessage(status, { text: 'Soon!' }, options))).toMatchInlineSnapshot(`
    "message id=ID to=status@broadcast type=text
      enc v=2 type=skmsg
      participants
        to jid=492@s.whatsapp.net
          enc v=2 type=msg
      reporting
        reporting_token v=2"
  `)
  expect(await resend(status, guest.pn)).toMatchInlineSnapshot(`
    "message id=ID to=492@s.whatsapp.net type=text
      enc v=2 type=msg count=2
      participants
        to jid=492@s.whatsapp.net
          enc v=2 type=msg
      device-identity"
  `)
})

test('the stanza tells the service about deletes, edits, pins, polls and events', async () => {
  const key = { remoteJid: group.jid, fromMe: true, id: 'ID' }
  const poll = { name: 'Tea?', values: ['Yes', 'No'], selectableCount: 1 }
  const event = { name: 'Tea', startDate: new Date() }
  const marks: [AnyMessageContent, string][] = [
    [{ delete: key }, ' edit=7 '],
    [{ delete: { ...key, fromMe: false, participant: guest.lid } }, ' edit=8 '],
    [{ text: 'Do come!', edit: key }, ' edit=1 '],
    [{ pin: key, type: 1 }, ' edit=2 '],
    [{ poll }, '\n  meta polltype=creation'],
    [{ event }, '\n  meta event_type=creation'],
  ]
  for (const [content, mark] of marks) expect(await say(group.jid, content)).toContain(mark)
})

test("a message to a LID addresses the host's devices by LID", async () => {
  expect((await say(guest.lid!, { text: 'Come!' })).match(/(?<=to jid=).*/g)).toEqual([host.lid, guest.lid])
})

test("the caller's attributes stay unless the relay has a value of its own for them", async () => {
  const lasting = service.addGroup({ subject: 'Lasting', members: [host, guest] })
  const participant = { jid: guest.pn, count: 1 }
  const cases: [to: string, RelayMessageOptions, attribute: string, sent: string][] = [
    [lasting.jid, {}, 'expiration', 'given'],
    [group.jid, {}, 'expiration', '86400'],
    ['status@broadcast', { statusJidList: [guest.pn] }, 'addressing_mode', 'given'],
    ['status@broadcast', { participant }, 'device_fanout', 'given'],
    [guest.pn, { participant }, 'recipient', 'given'],
  ]
  for (const [to, options, attribute, sent] of cases) {
    const additionalAttributes = { [attribute]: 'given' }
    const relayed = socket.relayMessage(to, { conversation: 'Come!' }, { ...options, additionalAttributes })
    expect(await stanzaOf(relayed)).toContain(` ${attribute}=${sent}`)
  }
})

test('a message that has left counts as sent although its commit fails', async () => {
  const owner = service.addAccount({ phone: '493' })
  const { jid } = service.addGroup({ subject: 'Two', members: [owner, guest] })
  const auth = newAuth()
  const connect = await linkHost(service, owner, auth)
  const socket = await connect({ transactionOpts: { maxCommitRetries: 1, delayBetweenTriesMs: 0 } })
  const { set } = auth.keys
  const failCommit = vi.fn(() => Promise.reject(new Error('disk full')))
  auth.keys.set = data => (data['sender-key-memory'] ? failCommit() : set(data))

  expect(await stanzaOf(socket.sendMessage(jid, { text: 'Come!' }))).toContain(`to=${jid}`)
  expect(failCommit).toHaveBeenCalledOnce()
  await socket.end()
})
