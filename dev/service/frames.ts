import { on } from 'node:events'
import type { WebSocket } from 'ws'
import { CONNECTION_HEADER } from './noise'

/** The client disconnected, or the service dropped it. */
export class ConnectionClosed extends Error {}

/** Reads length-prefixed frames, however they are split across WebSocket messages. */
export function readFrames(socket: WebSocket) {
  const messages = on(socket, 'message', { close: ['close'] })
  let held = Buffer.alloc(0)

  async function take(length: number): Promise<Buffer> {
    while (held.length < length) {
      const { value, done } = await messages.next().catch(cause => {
        throw new ConnectionClosed('the connection broke', { cause })
      })
      if (done) throw new ConnectionClosed('the connection has ended')
      held = Buffer.concat([held, value[0]])
    }
    const taken = held.subarray(0, length)
    held = held.subarray(length)
    return taken
  }
  const takeLength = async () => (await take(3)).readUIntBE(0, 3)

  return {
    /** Reads what precedes the first frame: optional routing info from an earlier login, then the connection header. */
    async intro(): Promise<{ routingInfo?: Buffer }> {
      const start = await take(CONNECTION_HEADER.length)
      if (start.equals(CONNECTION_HEADER)) return {}
      if (!start.equals(ROUTING_PREFIX)) throw new Error(`unknown intro header ${start.toString('hex')}`)
      const routingInfo = await take(await takeLength())
      const header = await take(CONNECTION_HEADER.length)
      if (!header.equals(CONNECTION_HEADER)) throw new Error(`unknown intro header ${header.toString('hex')}`)
      return { routingInfo }
    },
    next: async (): Promise<Buffer> => take(await takeLength()),
  }
}

const ROUTING_PREFIX = Buffer.from([69, 68, 0, 1])

/** How frames are packed into WebSocket messages. */
export interface Wire {
  /**
   * When unset, each frame is one message. Otherwise the frames written in one tick are concatenated and split into
   * messages of this many bytes: 1 fragments every frame, Infinity only coalesces them.
   */
  bytesPerMessage?: number
}

export function frameWriter(socket: WebSocket, wire: Wire) {
  let waiting: Buffer[] = []

  function flush() {
    const joined = Buffer.concat(waiting)
    const size = Math.min(wire.bytesPerMessage ?? joined.length, joined.length)
    waiting = []
    for (let start = 0; start < joined.length; start += size) socket.send(joined.subarray(start, start + size))
  }

  return (payload: Uint8Array) => {
    const frame = Buffer.alloc(3 + payload.length)
    frame.writeUIntBE(payload.length, 0, 3)
    frame.set(payload, 3)
    waiting.push(frame)
    if (wire.bytesPerMessage === undefined) flush()
    else if (waiting.length === 1) queueMicrotask(flush)
  }
}
