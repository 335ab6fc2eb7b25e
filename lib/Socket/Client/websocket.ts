import type { ClientRequest } from 'node:http'
import type { Socket } from 'node:net'
import WebSocket from 'ws'
import { settings } from '../../Defaults/settings'
import { headersByName } from '../../Utils/common/http-headers'
import { startTimeout } from '../../Utils/common/timing'
import { AbstractSocketClient } from './types'

/** Timeout for the closing handshake, which a dead peer would never answer. */
const CLOSE_TIMEOUT_MS = 5000

/** Not "unexpected-response": a listener on it would suppress the error that carries the HTTP status. */
const FORWARDED_EVENTS = ['close', 'error', 'upgrade', 'message', 'open', 'ping', 'pong'] as const

export class WebSocketClient extends AbstractSocketClient {
  private socket: WebSocket | undefined
  /** The underlying TCP or TLS socket, set on upgrade. */
  private stream: Socket | undefined

  get isOpen(): boolean {
    return this.socket?.readyState === WebSocket.OPEN
  }
  get isClosed(): boolean {
    return !this.socket || this.socket.readyState === WebSocket.CLOSED
  }
  get isClosing(): boolean {
    return !this.socket || this.socket.readyState === WebSocket.CLOSING
  }
  get isConnecting(): boolean {
    return this.socket?.readyState === WebSocket.CONNECTING
  }
  get bytesRead(): number {
    return this.stream?.bytesRead ?? 0
  }

  connect(): void {
    if (this.socket) return

    const { connectTimeoutMs, options, agent } = this.config
    const socketOptions = {
      origin: settings.origin,
      headers: headersByName(options.headers),
      // Not `handshakeTimeout`: that is an idle timeout, which every byte restarts, so a dying link takes a multiple of
      // it, and a slow trickle never times out
      finishRequest(request: ClientRequest, socket: WebSocket) {
        const onTimeout = () =>
          request.destroy(Object.assign(new Error('Opening handshake has timed out'), { code: 'ETIMEDOUT' }))
        const cancel = connectTimeoutMs ? startTimeout(onTimeout, connectTimeoutMs) : undefined
        for (const end of ['open', 'close']) socket.once(end, () => cancel?.())
        request.end()
      },
      closeTimeout: CLOSE_TIMEOUT_MS,
      agent,
    }
    const socket = new WebSocket(this.url, socketOptions)
    this.socket = socket
    socket.setMaxListeners(0)
    socket.once('upgrade', ({ socket: stream }) => {
      this.stream = stream
      // A half-closed stream (the peer's FIN, or ours after both close frames) is useless. `ws` would not emit "close"
      // until the other half closes too, which on a dead link takes its whole close timeout.
      for (const halfClosed of ['end', 'finish']) stream.once(halfClosed, () => socket.terminate())
    })
    for (const event of FORWARDED_EVENTS) {
      socket.on(event, (...values: unknown[]) => this.emit(event, ...values))
    }
  }

  async close(): Promise<void> {
    const { socket } = this
    if (!socket) return
    if (socket.readyState !== WebSocket.CLOSED) {
      const closed = new Promise(resolve => socket.once('close', resolve))
      socket.close()
      await closed
    }
    this.socket = undefined
  }

  pause(): void {
    this.socket?.pause()
  }

  resume(): void {
    if (this.socket?.isPaused) this.socket.resume()
  }

  terminate(): void {
    this.socket?.terminate()
  }

  send(data: Uint8Array, written: (error?: Error | null) => void): boolean {
    const { socket, stream } = this
    // Node reports no error for a write that was in flight when its stream was destroyed
    socket?.send(data, error => written(error ?? (stream?.destroyed ? new Error('The write was cut off') : undefined)))
    return socket !== undefined
  }
}
