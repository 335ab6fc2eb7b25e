import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { type Account, type Service, startService } from '../../../dev/service'
import type { ZodadezEventMap } from '../../Types/events'
import { sendMessage } from './send-message'
import { linkHost } from './test-host'

vi.mock('../../Utils/preview/link-preview', () => ({
  getUrlInfo: async (text: string) => ({ 'canonical-url': text, 'matched-text': text, title: 'The party' }),
}))

let service: Service
let host: Account
let guest: Account
let connect: Awaited<ReturnType<typeof linkHost>>
beforeAll(async () => {
  service = await startService()
  host = service.addAccount({ phone: '491' })
  guest = service.addAccount({ phone: '492' })
  connect = await linkHost(service, host)
})
afterAll(async () => {
  expect(service.complaints).toEqual([])
  await service.stop()
})

test.each([true, false])('emits a sent message as an event only if emitOwnEvents is set: %s', async emitOwnEvents => {
  const socket = await connect({ emitOwnEvents })
  const heard: ZodadezEventMap['messages.upsert'][] = []
  socket.ev.on('messages.upsert', event => heard.push(event))
  const messageId = `ID ${emitOwnEvents}`
  const sent = await socket.sendMessage(guest.pn, { text: 'Look at https://party.example' }, { messageId })
  const reading = await eventually(() => guest.read.find(({ id }) => id === messageId) ?? expect.fail())
  expect(reading.message.extendedTextMessage).toMatchObject({ title: 'The party' })

  await guest.write(host, { conversation: 'Yes!' })
  await eventually(() => expect(heard.map(({ type }) => type)).toContain('notify'))
  expect(heard.filter(({ type }) => type === 'append')).toEqual(
    emitOwnEvents ? [{ messages: [sent], type: 'append' }] : [],
  )
  await socket.end()
})

test('the end of the socket aborts queued and running picture uploads', async () => {
  const socket = await connect()
  for (const host of service.media.hosts) host.fault = 'stall'
  const content = { image: Buffer.from('picture'), jpegThumbnail: null }
  const outcomes = Promise.allSettled(Array.from({ length: 20 }, () => socket.sendMessage(guest.pn, content)))
  await eventually(() => expect(service.media.hosts[0]?.requests).not.toEqual([]))
  await socket.end()
  for (const outcome of await outcomes) expect(outcome).toMatchObject({ reason: { message: 'Connection Closed' } })
  for (const host of service.media.hosts) host.fault = undefined
})

test('a member label that is too long is cut without splitting an emoji', async () => {
  const group = service.addGroup({ subject: 'Party', members: [host, guest] })
  const socket = await connect()
  const id = await socket.updateMemberLabel(group.jid, `${'x'.repeat(29)}🎉`)
  const reading = await eventually(() => guest.read.find(reading => reading.id === id) ?? expect.fail())
  expect(reading.message.protocolMessage?.memberLabel?.label).toBe('x'.repeat(29))
  await socket.end()
})

test.each([
  [true, 604_800],
  [false, 0],
  [90, 90],
])('disappearingMessagesInChat: %j sets a group to %i seconds, and sends no message', async (wanted, seconds) => {
  const groupToggleEphemeral = vi.fn()
  const inner = { authState: { creds: { me: { id: '100:7@s.whatsapp.net' } } }, groupToggleEphemeral }
  const sent = await sendMessage({ inner } as never, '300@g.us', { disappearingMessagesInChat: wanted })
  expect(sent).toBeUndefined()
  expect(groupToggleEphemeral.mock.calls).toEqual([['300@g.us', seconds]])
})
