import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { seededRandom } from '../../../dev/random'
import { type Account, type Connection, type Service, startService } from '../../../dev/service'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import type { AuthState } from '../../Types/auth'
import type { SocketConfig } from '../../Types/config'
import type { ConnectionUpdate } from '../../Types/connection'
import { type StatusError, statusCodeOf } from '../../Types/status-error'
import { initAuthCreds } from '../../Utils/keys/auth-utils'
import { USER_SERVER_JID } from '../../WABinary'
import { WebSocketClient } from '../Client'
import { logger, memoryStore } from '../test-core'
import { type CoreSocket, makeSocket } from './index'

const random = seededRandom()

let service: Service
let host: Account

beforeAll(async () => {
  service = await startService()
  vi.stubEnv('ZODADEZ_ROOT_KEY', service.rootKey)
})
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  host = service.addAccount({ phone: `49170${random.below(1e8)}` })
})
afterEach(() => {
  vi.useRealTimers()
  expect(service.complaints.splice(0)).toEqual([])
})
afterAll(() => service.stop())

const newAuth = (): AuthState => ({ creds: initAuthCreds(), keys: memoryStore() })

function connect(auth: AuthState, options: Partial<SocketConfig> = {}) {
  const socket = makeSocket({ ...DEFAULT_CONNECTION_CONFIG, waWebSocketUrl: service.url, logger, auth, ...options })
  const updates: Partial<ConnectionUpdate>[] = []
  const next = <T>(pick: (update: Partial<ConnectionUpdate>) => T | undefined | false) =>
    new Promise<T>(resolve => {
      socket.ev.on('connection.update', update => {
        const found = pick(update)
        if (found) resolve(found)
      })
    })
  socket.ev.on('connection.update', update => updates.push(update))
  return {
    socket,
    updates,
    qr: next(({ qr }) => qr),
    open: next(({ connection }) => connection === 'open'),
    /** The error with which the socket ended. */
    closed: next(({ lastDisconnect }) => lastDisconnect).then(({ error }) => error as StatusError),
  }
}

/** Credentials of a device that the host's phone has linked. */
async function pair(): Promise<AuthState> {
  const auth = newAuth()
  const { qr, closed } = connect(auth)
  await host.scan(await qr)
  expect(await closed).toMatchObject({ message: 'Stream Errored (restart required)', output: { statusCode: 515 } })
  return auth
}

/** Nothing of a socket that has ended may ever run again. */
async function expectNothingLeft({ ws }: CoreSocket): Promise<void> {
  await eventually(() => expect(vi.getTimerCount()).toBe(0))
  expect(ws.eventNames()).toEqual(['error'])
}

/** The attribute names of the last such stanza, in wire order. */
const attributeNames = (name: string) => Object.keys(service.received(name).at(-1)?.attrs ?? {})

/** Makes the transport accept frames without ever writing them. Resolves at the first. */
const stallWrites = ({ ws }: CoreSocket) =>
  new Promise<void>(stalled => {
    ws.send = () => {
      stalled()
      return true
    }
  })

/** Makes the service's next stanza its last: the connection closes before the client has decoded it. */
function closeAfterNextStanza(): void {
  const link = service.connection!
  vi.spyOn(link, 'send').mockImplementationOnce(stanza => {
    link.send({ tag: 'ib', attrs: {}, content: Buffer.alloc(1e7) })
    link.send(stanza)
    link.streamError({ code: 503 })
  })
}

test('pairs by QR code, logs in with what it saved, pings, and leaves nothing behind', async () => {
  const auth = await pair()
  expect(auth.creds).toMatchObject({ me: { name: host.name }, platform: 'android' })

  const first = connect(auth)
  await first.open
  expect(await first.socket.getAvailablePreKeysOnServer()).toBe(812)
  expect(await first.socket.verifyCurrentPreKeyExists()).toEqual({ exists: true, currentPreKeyId: 812 })
  expect(first.socket.user).toMatchObject({ lid: host.lid?.replace('@', ':1@') })
  expect(first.updates.map(update => Object.keys(update))).toEqual([
    ['connection', 'receivedPendingNotifications', 'qr'],
    ['receivedPendingNotifications'],
    ['connection'],
  ])
  await vi.advanceTimersByTimeAsync(30_000)
  await service.untilReceived('w:p/ping')
  expect(attributeNames('w:p/ping')).toEqual(['id', 'to', 'type', 'xmlns'])
  expect(attributeNames('encrypt/count')).toEqual(['id', 'xmlns', 'type', 'to'])
  expect(attributeNames('encrypt/digest')).toEqual(['to', 'type', 'xmlns', 'id'])
  await first.socket.end()
  expect(await first.closed).toBeUndefined()
  await expectNothingLeft(first.socket)

  const second = connect(auth)
  await second.open
  expect(service.connection?.routingInfo).toBeDefined()
  await second.socket.end()
})

test.each(['hello', 'finish', 'encrypt/count', 'encrypt/registration', 'passive/active', 'encrypt/digest'])(
  'a link lost at "%s" is reported, and the next login succeeds',
  async stage => {
    const auth = await pair()
    service.cut(stage)
    const lost = connect(auth)
    expect(statusCodeOf(await lost.closed)).toBe(428)
    expect(lost.updates).not.toContainEqual({ connection: 'open' })
    await expectNothingLeft(lost.socket)

    const next = connect(auth)
    await next.open
    await next.socket.end()
  },
)

test.each<[string, string, number, (connection: Connection) => void]>([
  [
    'a 515 stream error',
    'Stream Errored (restart required)',
    515,
    connection => {
      // The close must not overtake its reason while this is inflated
      connection.send({ tag: 'ib', attrs: {}, content: Buffer.alloc(1e7) })
      connection.streamError({ code: 515 })
    },
  ],
  [
    'a second login',
    'Stream Errored (conflict)',
    440,
    connection => connection.streamError({ reason: 'conflict', type: 'replaced' }),
  ],
  [
    'the removal of the device',
    'Stream Errored (conflict)',
    401,
    connection => connection.streamError({ code: 401, reason: 'conflict' }),
  ],
  ['a failure stanza', 'Connection Failure', 403, connection => connection.fail(403)],
  [
    'the end of the stream',
    'Connection Terminated by Server',
    428,
    connection => connection.send({ tag: 'xmlstreamend', attrs: {} }),
  ],
  ['a lost link', 'Connection Terminated', 428, connection => connection.cut()],
  [
    'a close frame on a dying link',
    'Connection Terminated',
    428,
    ({ socket }) => {
      // A close frame, and then the link dies: the TCP connection is never closed
      socket.pause()
      socket.close()
    },
  ],
])('%s ends the socket once with "%s" (%d) and rejects pending waits', async (_, message, statusCode, misbehave) => {
  const { socket, open, closed, updates } = connect(await pair())
  await open
  const waiting = expect(socket.waitForMessage('never', 0)).rejects.toMatchObject({ message: 'Connection Closed' })
  const link = service.connection!
  misbehave(link)
  expect(await closed).toMatchObject({ message, output: { statusCode } })
  link.cut()
  await waiting
  await socket.end(new Error('a later cause'))
  expect(updates.filter(({ connection }) => connection === 'close')).toHaveLength(1)
  await expectNothingLeft(socket)
})

test('ends when the upgrade is refused, or the hello is not written or not answered', async () => {
  const auth = await pair()
  service.refuseConnections(503)
  const refused = connect(auth)
  await expect(refused.socket.waitForSocketOpen()).rejects.toMatchObject({ output: { statusCode: 503 } })
  expect(await refused.closed).toMatchObject({ output: { statusCode: 503 } })
  service.refuseConnections()
  await expectNothingLeft(refused.socket)

  const send = vi.spyOn(WebSocketClient.prototype, 'send').mockImplementationOnce((_, written) => {
    written(Object.assign(new Error('write EPIPE'), { code: 'EPIPE' }))
    return true
  })
  const unwritten = connect(auth)
  expect(await unwritten.closed).toMatchObject({
    message: 'WebSocket Error (write EPIPE)',
    output: { statusCode: 408 },
  })
  send.mockRestore()

  service.silence('hello', { times: 1 })
  const unanswered = connect(auth)
  await service.untilReceived('hello', service.received('hello').length + 1)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(await unanswered.closed).toMatchObject({ message: 'Timed Out', output: { statusCode: 408 } })
  await expectNothingLeft(unanswered.socket)
})

test.each([
  ['', 0],
  [' when the clock is set back', 3_600_000],
])('gives up a dead link%s', async (_, setBackMs) => {
  const { socket, open, closed, updates } = connect(await pair())
  await open
  // A dead link answers no close frame either, and the fake clock stops after the grace period
  const deadLink = service.connection!
  deadLink.socket.pause()
  vi.setSystemTime(Date.now() - setBackMs)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(updates).not.toContainEqual(expect.objectContaining({ connection: 'close' }))
  await vi.advanceTimersByTimeAsync(35_000)
  expect(await closed).toMatchObject({ message: 'Connection was lost', output: { statusCode: 408 } })
  deadLink.cut()
  await expectNothingLeft(socket)
})

test.each([
  ['its ping is answered', false],
  ['something else arrives', true],
])('keeps a link that was silent only because the process was suspended, if %s', async (_, isPingLost) => {
  const { socket, open } = connect(await pair())
  await open
  vi.setSystemTime(Date.now() + 60_000)
  const arrived = new Promise(resolve => socket.ws.once('frame', resolve))
  if (isPingLost) service.silence('w:p/ping', { times: 1 })
  await vi.advanceTimersByTimeAsync(30_000)
  if (isPingLost) service.connection?.send({ tag: 'ib', attrs: {} })
  await arrived
  await vi.advanceTimersByTimeAsync(30_000)
  expect(socket.ended.aborted).toBe(false)
  await socket.end()
})

test.each([
  ['kept while a long stanza arrives', 1001, false],
  ["given up when only a proxy's pings arrive", 900, true],
])('a link that does not answer is %s', async (_, length, isGivenUp) => {
  const { socket, open } = connect(await pair())
  await open
  const unsilence = service.silence('w:p/ping')
  vi.setSystemTime(Date.now() + 60_000)
  await vi.advanceTimersByTimeAsync(30_000)
  const { bytesRead } = socket.ws
  service.connection?.socket.send(Buffer.alloc(length), { fin: false })
  await eventually(() => expect(socket.ws.bytesRead).toBeGreaterThan(bytesRead + length))
  await vi.advanceTimersByTimeAsync(5000)
  unsilence()
  expect(socket.ended.aborted).toBe(isGivenUp)
  await socket.end()
})

test('an oversized stanza is rejected, and one that is sent just before the end is still delivered', async () => {
  const { socket, open } = connect(await pair())
  await open
  const before = service.received('presence').length
  const tooLarge = socket.sendNode({ tag: 'message', attrs: {}, content: Buffer.alloc(2 ** 24) })
  await expect(tooLarge).rejects.toThrow('do not fit into a frame')

  await Promise.all([socket.sendNode({ tag: 'presence', attrs: { type: 'unavailable' } }), socket.end()])
  await service.untilReceived('presence', before + 1)
  await expectNothingLeft(socket)
})

// Windows takes a frame of any length at once, so none is ever half written there
test.skipIf(process.platform === 'win32').each<[string, (socket: CoreSocket, link: Connection) => unknown]>([
  ['breaks', (_, link) => link.cut()],
  ['is ended', socket => Promise.all([socket.end(), vi.advanceTimersByTimeAsync(5000)])],
])('a frame that is half written when the link %s has failed', async (_name, lose) => {
  const { socket, open, closed } = connect(await pair())
  await open
  const link = service.connection!
  link.socket.pause()
  const failed = expect(socket.sendRawMessage(Buffer.alloc(16e6))).rejects.toThrow('Connection Closed')
  await lose(socket, link)
  await Promise.all([failed, closed])
  link.cut()
  await expectNothingLeft(socket)
})

test('login succeeds when the service replies before the transport has confirmed the write', async () => {
  vi.useRealTimers()
  const auth = await pair()
  const { send } = WebSocketClient.prototype
  const slowly = vi.spyOn(WebSocketClient.prototype, 'send').mockImplementation(function (
    this: WebSocketClient,
    data,
    written,
  ) {
    return send.call(this, data, () => setTimeout(written, 20))
  })
  const { socket, open } = connect(auth)
  await open
  slowly.mockRestore()
  await socket.end()
})

test('the end of the socket emits buffered events, and skips end handlers that throw or hang', async () => {
  const { socket, closed } = connect(newAuth())
  const events: string[] = []
  socket.registerSocketEndHandler(() => {
    throw new Error('a broken handler')
  })
  const hangs = new Promise<void>(reached => {
    socket.registerSocketEndHandler(() => {
      reached()
      return new Promise(() => {})
    })
  })
  socket.registerSocketEndHandler(() => {
    events.push('last handler')
  })
  socket.ev.on('chats.delete', ([id]) => events.push(`${id}`))
  socket.ev.on('connection.update', ({ connection }) => events.push(`${connection}`))
  socket.ev.buffer()
  socket.ev.emit('chats.delete', ['held back'])

  const ended = socket.end()
  await hangs
  await vi.advanceTimersByTimeAsync(5000)
  await Promise.all([ended, closed])
  expect(events).toEqual(['last handler', 'held back', 'close'])
  await expectNothingLeft(socket)
})

test('a wait that is pending when the socket ends, or starts in its close event, rejects with 428', async () => {
  const { socket } = connect(newAuth())
  const waits = [socket.waitForSocketOpen().catch(statusCodeOf)]
  socket.ev.on('connection.update', ({ connection }) => {
    if (connection === 'close') waits.push(socket.waitForConnectionUpdate(async () => true).catch(statusCodeOf))
  })
  await socket.end(new Error('manual stop'))
  expect(await Promise.all(waits)).toEqual([428, 428])
})

test('a signed pre-key that the service accepts just before it closes the connection is saved', async () => {
  const auth = await pair()
  const { socket, open, closed } = connect(auth)
  await open
  closeAfterNextStanza()
  await Promise.all([socket.rotateSignedPreKey(), closed])
  expect(auth.creds.signedPreKey.keyId).toBe(2)
})

test('a broken frame or stanza, or a listener that throws, does not stop the stanzas behind it', async () => {
  const { socket, open } = connect(await pair())
  const emitted: string[] = []
  socket.ws.on('CB:ib,,edge_routing', () => {
    throw new Error('a broken listener')
  })
  socket.ws.on('CB:ib,,edge_routing', async () => {
    throw new Error('a listener that breaks later')
  })
  socket.ws.on('CB:ib', ({ content }) => emitted.push(content[0].tag))
  await open
  emitted.length = 0

  const connection = service.connection!
  service.wire.bytesPerMessage = Number.POSITIVE_INFINITY
  connection.sendBrokenFrame()
  connection.sendBrokenStanza()
  for (const tag of ['edge_routing', 'last']) {
    connection.send({ tag: 'ib', attrs: {}, content: [{ tag, attrs: {} }] })
  }
  service.wire.bytesPerMessage = undefined
  await eventually(() => expect(emitted).toEqual(['edge_routing', 'last']))
  await socket.end()
})

test('a query returns its reply, or nothing after 60 s, and rejects on an error or its own timeout', async () => {
  const { socket, open } = connect(await pair())
  const ping = () => ({
    tag: 'iq',
    attrs: { to: USER_SERVER_JID, type: 'get', xmlns: 'w:p' },
    content: [{ tag: 'ping', attrs: {} }],
  })
  await expect(socket.query(ping())).rejects.toMatchObject({ output: { statusCode: 428 } })
  await socket.waitForSocketOpen()
  // The handshake has only begun
  expect(await socket.query(ping())).toMatchObject({ attrs: { type: 'result' } })
  await open

  service.refuse('w:p/ping', 404, { text: 'no', times: 1 })
  await expect(socket.query(ping())).rejects.toMatchObject({ message: 'no', output: { statusCode: 500 }, data: 404 })

  const unsilence = service.silence('w:p/ping')
  const limited = expect(socket.query(ping(), 5000)).rejects.toMatchObject({ output: { statusCode: 408 } })
  const patient = socket.query(ping())
  await vi.advanceTimersByTimeAsync(5000)
  await limited
  // Some traffic is needed, or the keep-alive would end the socket
  for (let seconds = 5; seconds < 60; seconds += 5) {
    service.connection?.send({ tag: 'ib', attrs: {} })
    await vi.advanceTimersByTimeAsync(5000)
  }
  expect(await patient).toBeUndefined()
  unsilence()

  const unsendable = { tag: 'iq', attrs: {}, content: 5 as never }
  await expect(socket.query(unsendable)).rejects.toThrow('invalid children')
  await socket.end()
  await expect(socket.query(ping())).rejects.toMatchObject({
    message: 'Connection Closed',
    output: { statusCode: 428 },
  })
  await expectNothingLeft(socket)
})

test('shows each pairing reference for its time and ends with the last', async () => {
  const { socket, updates, qr, closed } = connect(newAuth())
  await qr
  const shown = () => updates.filter(update => update.qr).length
  await vi.advanceTimersByTimeAsync(59_999)
  expect(shown()).toBe(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(shown()).toBe(2)
  await vi.advanceTimersByTimeAsync(5 * 20_000)
  expect(shown()).toBe(6)
  expect(await closed).toMatchObject({ message: 'QR refs attempts ended', output: { statusCode: 408 } })
  await expectNothingLeft(socket)
})

test('shows no QR text when the offer could not be acknowledged', async () => {
  const { socket, updates, closed } = connect(newAuth())
  await new Promise(stalled =>
    socket.ws.prependOnceListener('CB:iq,type:set,pair-device', () => stalled(stallWrites(socket))),
  )
  await vi.advanceTimersByTimeAsync(20_000)
  await closed
  expect(updates.filter(({ qr }) => qr)).toEqual([])
})

test('a fresh pairing is saved before the service hears of it', async () => {
  const auth = newAuth()
  const { socket, qr } = connect(auth)
  const text = await qr
  const saveCreds = vi.fn()
  socket.ev.on('creds.update', saveCreds)
  const replying = stallWrites(socket)
  const scanned = expect(host.scan(text)).rejects.toThrow('left without answering')
  await replying
  expect(saveCreds).toHaveBeenCalledWith(expect.objectContaining({ account: expect.anything(), me: auth.creds.me }))
  await Promise.all([socket.end(), scanned])
})

test.each<[string, string, (socket: CoreSocket) => unknown]>([
  ['it is never written', 'Timed Out', socket => stallWrites(socket).then(() => vi.advanceTimersByTimeAsync(20_000))],
  ['the link is lost', 'Connection Closed', () => service.cut('md/link_code_companion_reg')],
  ['the socket ends', 'Connection Closed', socket => socket.ev.on('creds.update', () => void socket.end())],
  [
    'the service refuses it and ends the stream',
    'refused',
    () => {
      service.refuse('md/link_code_companion_reg', 429, { times: 1 })
      closeAfterNextStanza()
    },
  ],
])('a request for a pairing code leaves no account in the credentials when %s', async (_name, message, misbehave) => {
  const auth = newAuth()
  const { socket, qr, closed } = connect(auth)
  await qr
  const saved: unknown[] = []
  socket.ev.on('creds.update', () => saved.push(auth.creds.me?.name))
  await Promise.all([misbehave(socket), expect(socket.requestPairingCode('491701')).rejects.toThrow(message), closed])
  expect(saved).toEqual(['~', undefined])
})

test('a pairing code is valid unless the service refuses it, and a linked device gets none', async () => {
  const name = 'md/link_code_companion_reg'
  const auth = newAuth()
  const { socket } = connect(auth)
  await expect(socket.requestPairingCode('491701', 'short')).rejects.toThrow('exactly 8')

  service.refuse(name, 400, { text: 'bad number', times: 1 })
  await expect(socket.requestPairingCode('491701')).rejects.toThrow('bad number')
  expect(auth.creds.me).toBeUndefined()

  const unsilence = service.silence(name)
  const code = socket.requestPairingCode('491701')
  await service.untilReceived(name, service.received(name).length + 1)
  expect(attributeNames(name)).toEqual(['to', 'type', 'id', 'xmlns'])
  await vi.advanceTimersByTimeAsync(5000)
  expect(await code).toMatch(/^[1-9A-HJ-NP-TV-Z]{8}$/)
  expect(auth.creds).toMatchObject({ me: { id: `491701${USER_SERVER_JID}` }, pairingCode: await code })
  unsilence()
  await socket.end()

  // The code was typed wrong, and the caller asks for another one only if this is false
  auth.creds.registered = true
  const unlinked = connect(auth)
  expect(auth.creds.registered).toBe(false)
  expect(await Promise.race([unlinked.qr, unlinked.closed])).toEqual(expect.any(String))
  await unlinked.socket.end()

  const linked = connect(await pair())
  await expect(linked.socket.requestPairingCode('491701')).rejects.toThrow('linked already')
  await linked.socket.logout()
  expect(await linked.closed).toMatchObject({ message: 'Intentional Logout', output: { statusCode: 401 } })
  await service.untilReceived('md/remove-companion-device')
})

test('asks which numbers have an account', async () => {
  const { socket, open } = connect(await pair())
  await open
  const answer = await socket.onWhatsApp(`+${host.phone}`, '4900000', host.lid!)
  expect(answer).toEqual([{ jid: host.pn, exists: true }])
  expect(await socket.onWhatsApp(host.lid!)).toEqual([])
  await socket.end()
})

test('fetches the restriction on new chats, which it emits, and their quota', async () => {
  const { socket, open, updates } = connect(await pair())
  await open
  /** Replies to the next GraphQL query with `data`. Returns the query. */
  async function answerQuery(data: object) {
    const name = 'w:mex/query'
    service.silence(name, { lost: true, times: 1 })
    const { attrs, content } = (await service.untilReceived(name, service.received(name).length + 1)).at(-1)!
    const result = { tag: 'result', attrs: {}, content: Buffer.from(JSON.stringify({ data })) }
    service.connection?.send({ tag: 'iq', attrs: { id: attrs.id, type: 'result' }, content: [result] })
    return content
  }
  const queryOf = (query_id: string, variables: string) => [
    { tag: 'query', attrs: { query_id }, content: Buffer.from(`{"variables":${variables}}`) },
  ]

  const timelock = { is_active: true, time_enforcement_ends: '1700000000' }
  const reachoutTimeLock = { isActive: true, timeEnforcementEnds: new Date(1.7e12), enforcementType: 'DEFAULT' }
  expect(
    await Promise.all([
      socket.fetchAccountReachoutTimelock(),
      answerQuery({ xwa2_fetch_account_reachout_timelock: timelock }),
    ]),
  ).toEqual([reachoutTimeLock, queryOf('23983697327930364', '{}')])
  expect(updates.at(-1)).toEqual({ reachoutTimeLock })

  const quota = { total_quota: 100 }
  expect(
    await Promise.all([socket.fetchNewChatMessageCap(), answerQuery({ xwa2_message_capping_info: quota })]),
  ).toEqual([quota, queryOf('24503548349331633', '{"input":{"type":"INDIVIDUAL_NEW_CHAT_MSG"}}')])
  await socket.end()
})
