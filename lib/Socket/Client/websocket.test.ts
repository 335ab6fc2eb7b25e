import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import { type AddressInfo, createServer as createTcpServer, type Server } from 'node:net'
import { afterEach, expect, test, vi } from 'vitest'
import { WebSocketServer } from 'ws'
import type { HttpHeaders } from '../../Types/http'
import { WebSocketClient } from './websocket'

const servers: Server[] = []

async function listen<T extends Server>(server: T): Promise<T> {
  servers.push(server.listen(0, '127.0.0.1'))
  await once(server, 'listening')
  return server
}

function clientOf(server: Server, headers?: HttpHeaders): WebSocketClient {
  const url = new URL(`ws://127.0.0.1:${(server.address() as AddressInfo).port}/ws/chat`)
  return new WebSocketClient(url, {
    connectTimeoutMs: 300,
    options: { headers },
    agent: undefined,
  })
}

afterEach(() => {
  vi.useRealTimers()
  for (const server of servers.splice(0)) server.close()
})

test.each<[string, HttpHeaders]>([
  ['by name', { 'x-guest': 'yes' }],
  ['as pairs', [['x-guest', 'yes']]],
])('opens one connection, with the origin and headers given %s, and closes it', async (_, headers) => {
  const server = await listen(createServer())
  const sockets = new WebSocketServer({ server })
  const requests: IncomingMessage[] = []
  sockets.on('connection', (_, request) => requests.push(request))

  const client = clientOf(server, headers)
  client.connect()
  client.connect()
  expect(client.isConnecting).toBe(true)
  await once(client, 'open')
  expect(client.isOpen).toBe(true)
  await client.close()

  expect(requests.map(({ headers }) => [headers.origin, headers['x-guest']])).toEqual([
    ['https://web.whatsapp.com', 'yes'],
  ])
  expect([client.isOpen, client.isClosed, client.isClosing]).toEqual([false, true, true])
  expect(client.send(Buffer.from('late'), () => {})).toBe(false)
})

test('says why it could not open', async () => {
  const refusing = await listen(createServer())
  refusing.on('upgrade', (_, socket) => socket.end('HTTP/1.1 503 Service Unavailable\r\n\r\n'))
  const silent = await listen(createTcpServer())
  const trickling = await listen(createServer())
  trickling.on('upgrade', (_, socket) => {
    socket.on('error', () => {}).write('HTTP/1.1 101 Switching Protocols\r\nx-slow: ')
    const trickle = setInterval(() => socket.write('.'), 100)
    socket.once('close', () => clearInterval(trickle))
  })

  for (const [server, message] of [
    [refusing, 'Unexpected server response: 503'],
    [silent, 'Opening handshake has timed out'],
    [trickling, 'Opening handshake has timed out'],
  ] as const) {
    const client = clientOf(server)
    client.connect()
    expect(await once(client, 'error')).toMatchObject([{ message }])
  }
})

test('opens although the process was suspended for longer than the connect timeout', async () => {
  const server = await listen(createServer())
  new WebSocketServer({ server })
  const client = clientOf(server)
  client.connect()
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 400)
  await once(client, 'open')
  await client.close()
})

test('closing always ends: before connecting, while connecting, and after the other side has closed', async () => {
  const server = await listen(createServer())
  const sockets = new WebSocketServer({ server })
  const client = clientOf(server)
  client.on('error', () => {})
  await client.close()

  client.connect()
  await client.close()

  client.connect()
  const [socket] = await once(sockets, 'connection')
  socket.terminate()
  await once(client, 'close')
  await client.close()
})

test('cuts the link when the peer does not answer the close within five seconds', async () => {
  const server = await listen(createServer())
  const sockets = new WebSocketServer({ server })
  const client = clientOf(server)
  client.connect()
  const [[socket]] = await Promise.all([once(sockets, 'connection'), once(client, 'open')])
  // A peer that reads nothing never answers the close
  socket.pause()

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const closed = client.close()
  vi.advanceTimersByTime(4999)
  expect(client.isClosed).toBe(false)
  vi.advanceTimersByTime(1)
  await closed
  socket.terminate()
})
