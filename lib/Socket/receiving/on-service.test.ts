import { randomBytes } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { type Account, type Service, startService } from '../../../dev/service'
import { proto } from '../../../ZIZidur'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import type { AuthState } from '../../Types/auth'
import type { CallEvent } from '../../Types/call'
import type { SocketConfig } from '../../Types/config'
import { type WAMessage, WAMessageStatus, WAMessageStubType } from '../../Types/message'
import { initAuthCreds } from '../../Utils/keys/auth-utils'
import { getAggregateResponsesInEventMessage } from '../../Utils/processing/tallies'
import { sealAnswer } from '../../Utils/processing/test-answers'
import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { logger, memoryStore } from '../test-core'
import { makeMessagesRecvSocket } from './index'

let service: Service
let host: Account
let guest: Account
let auth: AuthState
let phones = 0

beforeAll(async () => {
  service = await startService()
  vi.stubEnv('ZODADEZ_ROOT_KEY', service.rootKey)
})
beforeEach(async () => {
  const newPhone = () => `49170${1_000_000 + phones++}`
  host = service.addAccount({ phone: newPhone(), name: 'Host' })
  guest = service.addAccount({ phone: newPhone(), devices: 2 })
  auth = { creds: initAuthCreds(), keys: memoryStore() }
  const { socket, closed } = connect()
  await socket.waitForConnectionUpdate(async ({ qr }) => {
    if (qr) await host.scan(qr)
    return !!qr
  })
  await closed
  // Without this, events wait for the first history
  auth.creds.accountSyncCounter = 1
})
afterAll(() => service.stop())

/** A socket and what it has emitted: texts in order, and the latest state of each message. */
function connect(options: Partial<SocketConfig> = {}) {
  const socket = makeMessagesRecvSocket({
    ...DEFAULT_CONNECTION_CONFIG,
    waWebSocketUrl: service.url,
    logger,
    auth,
    ...options,
  })
  const receivedTexts: (string | null | undefined)[] = []
  const messageStates = new Map<string | null | undefined, Partial<WAMessage>>()
  const calls: CallEvent[] = []
  socket.ev.on('messages.upsert', ({ messages }) => {
    for (const message of messages) messageStates.set(message.key.id, message)
    receivedTexts.push(...messages.flatMap(({ message }) => message?.conversation || []))
  })
  socket.ev.on('messages.update', updates => {
    for (const { key, update } of updates) messageStates.set(key.id, { ...messageStates.get(key.id), ...update })
  })
  socket.ev.on('call', events => calls.push(...events))
  const closed = new Promise(resolve => {
    socket.ev.on('connection.update', ({ connection }) => connection === 'close' && resolve(undefined))
  })
  return { socket, receivedTexts, messageStates, calls, closed }
}

async function connected(options?: Partial<SocketConfig>) {
  const connection = connect(options)
  await connection.socket.waitForConnectionUpdate(async ({ connection }) => connection === 'open')
  return connection
}

test.each(['to the host', 'in a group'])(
  'a link cut between decryption and receipt: replies %s arrive once',
  async to => {
    const chat = to === 'in a group' ? service.addGroup({ subject: 'Party', members: [host, guest] }) : host
    // The receipt is sent but lost
    const first = await connected()
    service.cut('receipt', { lost: true })
    await guest.write(chat, { conversation: 'Yes!' })
    await first.closed

    // The link breaks while the session is being stored, so no receipt can be sent
    const second = await connected()
    const { set } = auth.keys
    const storing = vi.spyOn(auth.keys, 'set').mockImplementation(async data => {
      if (data.session) {
        service.connection?.cut()
        await eventually(() => expect(second.socket.ended.aborted).toBe(true))
      }
      await set(data)
    })
    await guest.write(chat, { conversation: 'With my sister' })
    await second.closed
    storing.mockRestore()

    const last = await connected()
    await guest.write(chat, { conversation: 'See you' })
    await eventually(() => expect(last.receivedTexts).toEqual(['See you']))
    expect([first.receivedTexts, second.receivedTexts]).toEqual([['Yes!'], ['With my sister']])
    expect(service.received('receipt').filter(receipt => receipt?.attrs.type === 'retry')).toEqual([])
    await last.socket.end()
  },
)

test.each<[string, 'session' | 'app-state-sync-key']>([
  ['sessions', 'session'],
  ['the keys of app-state sync', 'app-state-sync-key'],
])(
  "a guest's reply and our phone's keys arrive once %s can be stored, at the next login at the latest",
  async (_, type) => {
    const { set } = auth.keys
    let failuresLeft = 0
    auth.keys.set = async data => {
      if (data[type] && failuresLeft-- > 0) throw new Error('disk full')
      await set(data)
    }
    /** The guest writes, and our phone shares a key. Returns a check that the key has arrived. */
    async function write(conversation: string) {
      await guest.write(host, { conversation })
      const key = { keyId: { keyId: Buffer.from(conversation) }, keyData: { keyData: Buffer.of(1) } }
      const { APP_STATE_SYNC_KEY_SHARE } = proto.Message.ProtocolMessage.Type
      const protocolMessage = { type: APP_STATE_SYNC_KEY_SHARE, appStateSyncKeyShare: { keys: [key] } }
      await host.write(host, { protocolMessage }, { category: 'peer' })
      const id = key.keyId.keyId.toString('base64')
      return async () => {
        expect(auth.creds.myAppStateKeyId).toBe(id)
        expect((await auth.keys.get('app-state-sync-key', [id]))[id]).toMatchObject(key.keyData)
      }
    }

    const first = await connected({ transactionOpts: { maxCommitRetries: 3, delayBetweenTriesMs: 1 } })
    failuresLeft = 2
    await eventually(await write('Yes!'))
    failuresLeft = 1000
    const hasKey = await write('With my sister')
    await eventually(() => expect(failuresLeft).toBeLessThan(998))
    await first.socket.end()

    failuresLeft = 0
    const second = await connected()
    await eventually(hasKey)
    await second.socket.end()
    expect([...first.receivedTexts, ...second.receivedTexts]).toEqual(['Yes!', 'With my sister'])
  },
)

test("a sender's messages arrive in order, though the first one could not be stored at once", async () => {
  const { set } = auth.keys
  let failuresLeft = 1
  auth.keys.set = async data => {
    if (data.session && failuresLeft-- > 0) throw new Error('disk full')
    await set(data)
  }
  const { socket, receivedTexts } = await connected({
    transactionOpts: { maxCommitRetries: 1, delayBetweenTriesMs: 200 },
  })
  const texts = ['We come!', 'No, sorry', 'We do!']
  for (const conversation of texts) await guest.write(host, { conversation })
  await eventually(() => expect(receivedTexts).toEqual(texts))
  await socket.end()
})

test("a message that cannot be stored holds up no other sender's", async () => {
  const stranger = service.addAccount({ phone: `49170${1_000_000 + phones++}` })
  const { set } = auth.keys
  const storing = vi.fn(() => Promise.reject(new Error('disk full')))
  const isOfStranger = (id: string) => id.startsWith(stranger.lid!.split('@')[0]!)
  auth.keys.set = data => (Object.keys(data.session ?? {}).some(isOfStranger) ? storing() : set(data))
  // So long that a message which waits for a retry makes the test time out
  const { socket, receivedTexts } = await connected({
    transactionOpts: { maxCommitRetries: 3, delayBetweenTriesMs: 1e9 },
  })
  await stranger.write(host, { conversation: 'Hello' })
  await eventually(() => expect(storing).toHaveBeenCalled())
  await guest.write(host, { conversation: 'Yes!' })
  await eventually(() => expect(receivedTexts).toEqual(['Yes!']))
  await socket.end()
})

test('invitations and replies that cross are all read, once', async () => {
  const { socket, receivedTexts, messageStates } = await connected()
  const texts = Array.from({ length: 20 }, (_, at) => `${at}`)
  await Promise.all(
    texts.flatMap(conversation => [
      socket.sendMessage(guest.pn, { text: conversation }),
      guest.write(host, { conversation }, { device: Number(conversation) % 2 }),
    ]),
  )
  await guest.untilRead(2 * texts.length)
  await eventually(() => expect(receivedTexts).toHaveLength(texts.length))
  expect([...receivedTexts].sort()).toEqual([...texts].sort())
  expect(guest.unreadable).toEqual([])
  expect([...messageStates.values()].filter(({ messageStubType }) => messageStubType)).toEqual([])
  await socket.end()
})

test.each(['to a guest', 'in a group'])(
  'responses to an event sent %s from our phone are decrypted, though the application has not stored it',
  async to => {
    const sister = service.addAccount({ phone: `${guest.phone}1` })
    const group = to === 'in a group' && service.addGroup({ subject: 'Party', members: [host, guest, sister] })
    const secret = randomBytes(32)
    const event = { eventMessage: { name: 'Party' }, messageContextInfo: { messageSecret: secret } }
    const chat = { jid: guest.pn, readers: [...guest.readers, ...host.readers] }
    const id = await host.write(group || chat, event)
    const guests = group ? [guest, sister] : [guest]
    for (const author of guests) {
      const going = proto.Message.EventResponseMessage.encode({ response: 1 }).finish()
      const sealed = sealAnswer(going, { label: 'Event Response', id, asker: host.pn, author: author.pn, secret })
      const eventCreationMessageKey = group
        ? { remoteJid: group.jid, participant: host.pn, id }
        : { remoteJid: host.pn, id }
      await author.write(group || host, { encEventResponseMessage: { eventCreationMessageKey, ...sealed } })
    }

    const { socket, messageStates } = await connected()
    const tally = () => getAggregateResponsesInEventMessage(messageStates.get(id) ?? {})[0]?.responders
    await eventually(() => expect(tally()).toHaveLength(guests.length))
    await socket.end()
  },
)

test("a new contact's first two group messages arrive in order, though the second comes while the LID is being stored", async () => {
  const group = service.addGroup({ subject: 'Party', members: [host, guest] })
  const { socket, receivedTexts } = await connected()
  const { set } = auth.keys
  auth.keys.set = async data => {
    await set(data)
    if (!data['lid-mapping']?.[guest.phone]) return
    await guest.write(group, { conversation: 'second' })
    await new Promise(resolve => socket.ws.once('CB:message', resolve))
  }
  await guest.write(group, { conversation: 'first' })
  await eventually(() => expect(receivedTexts).toEqual(['first', 'second']))
  await socket.end()
})

test('a nack, a read receipt and a missed call are emitted, and a missing tctoken is requested', async () => {
  const { socket, messageStates, calls } = await connected()
  guest.requiresToken = true
  const refused = await socket.sendMessage(guest.pn, { text: 'Come!' })
  await eventually(() =>
    expect(messageStates.get(refused!.key.id)).toMatchObject({
      status: WAMessageStatus.ERROR,
      messageStubParameters: ['463', 'Your account has been restricted'],
    }),
  )
  // The 463 nack has triggered a tctoken exchange
  await service.untilReceived('privacy/tokens')
  await eventually(async () =>
    expect(await auth.keys.get('tctoken', [guest.lid!])).toHaveProperty([guest.lid!, 'token']),
  )
  await socket.sendMessage(guest.pn, { text: 'Come!' })
  const [reading] = await guest.untilRead(1)
  guest.confirm(reading!, 'read')
  await eventually(() => expect(messageStates.get(reading!.id)?.status).toBe(WAMessageStatus.READ))

  guest.call(host, { isVideo: true })()
  await eventually(() => expect(calls).toMatchObject([{ status: 'offer' }, { status: 'timeout', isVideo: true }]))
  const { id, from } = calls[0]!
  await eventually(() => expect(messageStates.get(id)?.messageStubType).toBe(WAMessageStubType.CALL_MISSED_VIDEO))
  await socket.rejectCall(id, from)

  await socket.end()
  expect(service.complaints).toEqual([])
})

test.each([
  ['before the first message', undefined],
  ['after a 463 nack', null],
])('a tctoken received %s is used, though the LID look-up is refused', async (_, lid) => {
  const { socket } = await connected()
  const guest = service.addAccount({ phone: `49170${1_000_000 + phones++}`, lid })
  guest.requiresToken = true
  const isLIDLookUp = (request: BinaryNode) => getBinaryNodeChild(request, 'usync')?.attrs.context === 'background'
  const answer = service.refuse(isLIDLookUp, 503)
  const t = `${Math.floor(Date.now() / 1000)}`
  if (lid === null) {
    // Ours has been issued this week, so only the nack makes the engine ask for theirs
    await auth.keys.set({ tctoken: { [guest.pn]: { token: Buffer.alloc(0), senderTimestamp: Number(t) } } })
    await socket.sendMessage(guest.pn, { text: 'Come!' })
  } else {
    const token = { tag: 'token', attrs: { type: 'trusted_contact', t }, content: guest.token }
    host.notify({ type: 'privacy_token', from: guest.pn }, [{ tag: 'tokens', attrs: {}, content: [token] }])
  }
  await eventually(async () =>
    expect(await auth.keys.get('tctoken', [guest.pn])).toMatchObject({ [guest.pn]: { token: guest.token } }),
  )
  await socket.sendMessage(guest.pn, { text: 'Do come!' })
  expect(await guest.untilRead(1)).toHaveLength(1)
  answer()
  await socket.end()
})

/** Deletes the private halves of the host's published pre-keys. */
const losePreKeys = () =>
  auth.keys.set({
    'pre-key': Object.fromEntries(Array.from({ length: auth.creds.nextPreKeyId }, (_, id) => [id, null])),
  })

test('an undecryptable message arrives after two retry receipts, the second with a key bundle', async () => {
  const { socket, receivedTexts } = await connected()
  await losePreKeys()
  const { set } = auth.keys
  // New ones are stored more slowly than the guest answers
  auth.keys.set = async data => {
    if (data['pre-key']) await new Promise(resolve => setTimeout(resolve, 400))
    return set(data)
  }

  const id = await guest.write(host, { conversation: 'Yes!' }, { device: 1 })
  await eventually(() => expect(receivedTexts).toEqual(['Yes!']))
  const requests = service.received('receipt').filter(({ attrs } = { tag: '', attrs: {} }) => attrs.type === 'retry')
  expect(requests.map(request => getBinaryNodeChild(request, 'keys') !== undefined)).toEqual([false, true])
  expect(requests[0]?.attrs.id).toBe(id)
  await socket.end()
})

test('an undecryptable message arrives at the next login if the keys for its retry receipt could not be stored', async () => {
  const first = await connected({ transactionOpts: { maxCommitRetries: 1 } })
  await losePreKeys()
  const { set } = auth.keys
  const storing = vi.fn(() => Promise.reject(new Error('disk full')))
  auth.keys.set = data => (data['pre-key'] ? storing() : set(data))
  await guest.write(host, { conversation: 'Yes!' })
  await eventually(() => expect(storing).toHaveBeenCalled())
  await first.socket.end()
  auth.keys.set = set

  const second = await connected()
  await eventually(() => expect(second.receivedTexts).toEqual(['Yes!']))
  await second.socket.end()
})
