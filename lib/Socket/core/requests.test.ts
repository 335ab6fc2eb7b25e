/*
 * Sends frames over a real loopback WebSocket whose receiver stops reading, to see that a
 * timed-out frame doesn't arrive once reading resumes.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { WebSocketServer } from 'ws'
import { WebSocketClient } from '../Client'
import type { Connection } from './connection'
import { sendRawMessage } from './requests'

// Windows takes a frame of any length at once, also on a stalled link
test.skipIf(process.platform === 'win32')('a frame that times out on a stalled link is never sent', async () => {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  await once(server, 'listening')
  const config = { connectTimeoutMs: 300, options: {}, agent: undefined }
  const ws = new WebSocketClient(new URL(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`), config)
  ws.connect()
  const [[peer]] = await Promise.all([once(server, 'connection'), once(ws, 'open')])
  const received: number[] = []
  peer.on('message', (data: Buffer) => received.push(data.length))
  peer.on('error', () => {})

  // `encodeFrame` returns its input, so the received lengths equal the sent ones.
  const connection = { ws, config, ending: new AbortController(), noise: { encodeFrame: (data: Uint8Array) => data } }
  const send = (length: number) => sendRawMessage(connection as unknown as Connection, Buffer.alloc(length))
  await send(1)
  peer.pause()
  // 50 MB is more than the socket buffers take, so the write is still pending after 300 ms.
  // Terminating the socket then fails the queued 2-byte frame too.
  const outcomes = await Promise.allSettled([send(50_000_000), send(2)])
  expect(outcomes).toMatchObject([{ reason: { message: 'Timed Out' } }, { status: 'rejected' }])
  peer.resume()
  // Waiting for the close gives any late frame time to show up in `received`.
  await once(peer, 'close')
  expect(received).toEqual([1])
  server.close()
})
