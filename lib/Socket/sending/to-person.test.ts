import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { type Account, type Reading, type Service, startService } from '../../../dev/service'
import { Jimp } from '../../Utils/media/jimp'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { WASocket } from '../index'
import { linkHost, newAuth } from './test-host'

let service: Service
let host: Account
let socket: WASocket
let image: Buffer
let phones = 0
const newPerson = (options = {}) =>
  service.addAccount({ phone: `49170${1_000_000 + phones++}`, devices: 2, ...options })

beforeAll(async () => {
  service = await startService()
  host = newPerson()
  const connect = await linkHost(service, host)
  socket = await connect()
  image = await new Jimp({ width: 64, height: 48, color: 0x336699ff }).getBuffer('image/jpeg')
})
afterAll(async () => {
  await socket.end()
  expect(service.complaints).toEqual([])
  await service.stop()
})

const textOf = ({ message: { extendedTextMessage, imageMessage } }: Reading) =>
  extendedTextMessage?.text ?? imageMessage?.caption
const breakKeys = (person: Account, numbers = [0, 1]) => {
  for (const number of numbers) person.devices.get(number)!.keyError = { code: 406, text: 'not-acceptable' }
}

test("each invitation of a batch is read once on every reachable device of its guest, and on the host's other devices", async () => {
  const guests = Array.from({ length: 12 }, (_, at) =>
    newPerson({ devices: 2 + (at % 2), ...(at % 4 === 3 && { lid: null }) }),
  )
  for (const guest of guests.slice(0, 3)) guest.answersByLid = true
  breakKeys(guests[0]!, [0])
  breakKeys(guests[5]!, [1])

  await Promise.all(
    guests.flatMap(({ pn, phone }) => [
      socket.sendMessage(pn, { text: `text for ${phone}` }),
      socket.sendMessage(pn, { image, caption: `image for ${phone}` }),
    ]),
  )
  const invitations = ({ phone }: Account) => [`image for ${phone}`, `text for ${phone}`]
  for (const guest of guests) {
    const readers = [...guest.devices.values()].filter(({ keyError }) => !keyError)
    const readings = await guest.untilRead(2 * readers.length)
    expect(readings.map(reading => `${reading.device}: ${textOf(reading)}`).sort()).toEqual(
      readers.flatMap(({ number }) => invitations(guest).map(text => `${number}: ${text}`)),
    )
    for (const { media, message } of readings) expect(media).toEqual(message.imageMessage ? image : undefined)
  }
  const copies = await host.untilRead(2 * 2 * guests.length)
  expect(copies.map(copy => `${copy.device}: ${textOf(copy)}, ${copy.sentTo}`).sort()).toEqual(
    [0, 1]
      .flatMap(device => guests.flatMap(guest => invitations(guest).map(text => `${device}: ${text}, ${guest.pn}`)))
      .sort(),
  )
  expect([host, ...guests].flatMap(({ unreadable }) => unreadable)).toEqual([])
})

test('an invitation fails when the guest can read it nowhere, whatever becomes of the copies for the host', async () => {
  const [loner, guest, stranger] = [newPerson(), newPerson(), newPerson()]
  breakKeys(loner)
  breakKeys(stranger)
  const connect = await linkHost(service, loner)
  const socket = await connect()
  const invite = ({ pn }: Pick<Account, 'pn'>) => socket.sendMessage(pn, { text: 'Come!' })

  await invite(guest)
  expect(await guest.untilRead(2)).toHaveLength(2)
  await expect(invite(stranger)).rejects.toThrow('All encryptions failed')
  await expect(invite({ pn: '49@s.whatsapp.net' })).rejects.toThrow('49@s.whatsapp.net has no device to write to')

  // A note to oneself is for the other devices
  await expect(invite(loner)).rejects.toThrow('All encryptions failed')
  loner.devices.get(0)!.keyError = undefined
  await invite(loner)
  expect(await loner.untilRead(1)).toMatchObject([{ device: 0, sentTo: loner.pn }])

  // A copy to our own devices is not success, and an unsent message is not cached for retry receipts
  await expect(invite(stranger)).rejects.toThrow('All encryptions failed')
  expect(socket.messageRetryManager?.recentMessagesMap.size).toBe(2)
  await socket.end()
})

test.each<[string, 'session' | 'lid-mapping', number]>([
  ['a new session', 'session', 1],
  ['a used session', 'session', 2],
  ['the LID', 'lid-mapping', 1],
])(
  "an invitation fails if %s of the guest's phone can't be stored, and the next try makes up for it",
  async (_, type, write) => {
    const [owner, guest] = [newPerson({ devices: 1 }), newPerson()]
    const auth = newAuth()
    const connect = await linkHost(service, owner, auth)
    const socket = await connect()
    const { set } = auth.keys
    const isOfPhone = (id: string) => id.startsWith(guest.lid!.split('@')[0]!) && /(\.0|_reverse)$/.test(id)
    let writes = 0
    auth.keys.set = async data => {
      if (Object.keys(data[type] ?? {}).some(isOfPhone) && ++writes >= write) throw new Error('disk full')
      await set(data)
    }
    await expect(socket.sendMessage(guest.pn, { text: 'Come!' })).rejects.toThrow('disk full')
    auth.keys.set = set
    await socket.sendMessage(guest.pn, { text: 'Come!' })
    expect((await guest.untilRead(2)).map(({ device }) => device).sort()).toEqual([0, 1])
    expect(await socket.signalRepository.lidMapping.getPNForLID(guest.lid!)).toBeTruthy()
    await socket.end()
  },
)

const asksForKeysOf = (person: Account, device: number) => (request: BinaryNode) =>
  getBinaryNodeChildren(getBinaryNodeChild(request, 'key'), 'user').some(
    ({ attrs }) => attrs.jid === person.lid?.replace('@', `:${device}@`),
  )

test("when key requests for one of the host's devices fail, or a patched copy names no device, all other devices get the message", async () => {
  const [owner, guest, member] = [newPerson(), newPerson(), newPerson()]
  const connect = await linkHost(service, owner)
  const socket = await connect({
    patchMessageBeforeSending: (message, jids) =>
      jids ? ['', ...jids].map(recipientJid => ({ recipientJid, message })) : message,
  })
  service.refuse(asksForKeysOf(owner, 1), 406)

  for (const { jid } of [guest, service.addGroup({ subject: 'Two', members: [owner, member] })]) {
    await socket.sendMessage(jid, { text: 'Come!' })
  }
  await Promise.all([guest.untilRead(2), member.untilRead(2)])
  expect(await owner.untilRead(2)).toMatchObject([{ device: 0 }, { device: 0 }])
  await socket.end()
})

test('a key bundle that was refused to the prefetch is requested again when the message is sent', async () => {
  const guest = newPerson()
  service.refuse(asksForKeysOf(guest, 1), 503, { times: 1 })
  await socket.sendMessage(guest.pn, { text: 'Come!' })
  expect((await guest.untilRead(2)).map(({ device }) => device).sort()).toEqual([0, 1])
})

test.each(['usync/usync', 'encrypt/key', 'w:m/media_conn'])(
  'nothing leaves when the service refuses "%s" or does not answer it, and the next try goes through',
  async request => {
    const guests = [newPerson({ devices: 1 }), newPerson({ devices: 1 })] as const
    const invite = ({ pn }: Account) => socket.sendMessage(pn, { image, caption: 'Come!' })
    const sentBefore = service.received('message').length

    const accept = service.refuse(request, 503)
    // The media connection is cached for minutes, unless a refresh has failed
    await socket.refreshMediaConn(true).catch(() => {})
    await expect(invite(guests[0])).rejects.toMatchObject({ data: 503 })
    accept()

    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const speak = service.silence(request)
    const asked = service.untilReceived(request, service.received(request).length + 1)
    const failure = expect(invite(guests[1])).rejects.toMatchObject({ output: { statusCode: 408 } })
    await asked
    await vi.advanceTimersByTimeAsync(60_000)
    await failure
    vi.useRealTimers()
    speak()

    expect(service.received('message')).toHaveLength(sentBefore)
    for (const guest of guests) {
      await invite(guest)
      expect(await guest.untilRead(1)).toHaveLength(1)
    }
  },
)

const asksForLIDsOnly = (request: BinaryNode) => getBinaryNodeChild(request, 'usync')?.attrs.context === 'background'

test('the service is not asked again for the LID of a guest who has none', async () => {
  const guest = newPerson({ lid: null, devices: 1 })
  const answers = [service.refuse(asksForLIDsOnly, 503)]
  await socket.sendMessage(guest.pn, { text: 'Come!' })
  const [first] = await guest.untilRead(1)
  await eventually(async () => {
    const { [guest.pn]: tokens } = await socket.authState.keys.get('tctoken', [guest.pn])
    expect(tokens).toMatchObject({ token: guest.token, senderTimestamp: expect.any(Number) })
  })
  answers.push(service.refuse('usync/usync', 503))
  await socket.sendMessage(guest.pn, { text: 'Do come!' })
  await guest.untilRead(2)
  guest.askAgain(first!)
  expect((await guest.untilRead(3)).map(textOf)).toEqual(['Come!', 'Do come!', 'Come!'])
  for (const answer of answers) answer()
})

test('a guest whom the service lists only by LID gets a resend when the retry receipt comes from that LID', async () => {
  const guest = newPerson({ devices: 1 })
  guest.answersByLid = true
  // The reply omits an unknown number, so this one does not tell whose LID it lists
  await socket.getUSyncDevices(['499@s.whatsapp.net', guest.pn], false, false)
  expect(await socket.signalRepository.lidMapping.getPNForLID(guest.lid!)).toBeNull()

  await socket.sendMessage(guest.pn, { text: 'Come!' })
  const [first] = await guest.untilRead(1)
  guest.askAgain({ ...first!, from: socket.user!.lid! })
  const [, second] = await guest.untilRead(2)
  expect([second!.id, textOf(second!)]).toEqual([first!.id, 'Come!'])
})
