import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

/** The connections take turns on the link after this many bytes. */
const TURN_BYTES = 4096

/** A mobile link in front of the service: all connections through it share its bandwidth, separate for each direction. */
export function makeSlowLink({ bytesPerMs, latencyMs }: { bytesPerMs: number; latencyMs: number }) {
  const servers: { close(): void }[] = []
  const connections = new Set<Socket>()

  /** Returns a function that waits until the link has carried this many bytes, after those that are queued already. */
  function makeThrottle(): (bytes: number) => Promise<void> {
    let freeAt = 0
    return async bytes => {
      freeAt = Math.max(freeAt, performance.now()) + bytes / bytesPerMs
      await sleep(freeAt - performance.now())
    }
  }
  const [throttleUp, throttleDown] = [makeThrottle(), makeThrottle()]

  async function carry(from: Socket, to: Socket, throttle: (bytes: number) => Promise<void>): Promise<void> {
    connections.add(from)
    from.on('error', () => {}).on('close', () => connections.delete(from))
    try {
      for await (const chunk of from) {
        for (let start = 0; start < chunk.length; start += TURN_BYTES) {
          const piece = chunk.subarray(start, start + TURN_BYTES)
          await throttle(piece.length)
          setTimeout(() => to.write(piece), latencyMs)
        }
      }
      setTimeout(() => to.end(), latencyMs)
    } catch {
      to.destroy()
    }
  }

  return {
    /** Opens a port that leads over the link to `host`, and returns its address. Both include the port. */
    async to(host: string): Promise<string> {
      const { hostname, port } = new URL(`tcp://${host}`)
      const server = createServer(near => {
        const far = connect(Number(port), hostname)
        void carry(near, far, throttleUp)
        void carry(far, near, throttleDown)
      })
      server.listen(0, '127.0.0.1')
      await once(server, 'listening')
      servers.push(server)
      return `127.0.0.1:${(server.address() as AddressInfo).port}`
    },
    stop(): void {
      for (const connection of connections) connection.destroy()
      for (const server of servers) server.close()
    },
  }
}
