import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

/** The connections take turns on the link after this many bytes. */
const TURN_BYTES = 4096

/** A mobile link in front of the service: all connections through it share its bandwidth, separate for each direction. */
export function makeSlowLink({ bytesPerMs, latencyMs }: { bytesPerMs: number; latencyMs: number }) {
  const servers: { close(): void }[] = []
  const connections = new Set<Socket>()

  /** Waits while the link carries this many bytes, after those that are queued already. */
  function makeDirection(): (bytes: number) => Promise<void> {
    let freeAt = 0
    return async bytes => {
      freeAt = Math.max(freeAt, performance.now()) + bytes / bytesPerMs
      await sleep(freeAt - performance.now())
    }
  }
  const [up, down] = [makeDirection(), makeDirection()]

  async function carry(from: Socket, to: Socket, turn: (bytes: number) => Promise<void>): Promise<void> {
    for await (const chunk of from) {
      for (let start = 0; start < chunk.length; start += TURN_BYTES) {
        const piece = chunk.subarray(start, start + TURN_BYTES)
        await turn(piece.length)
        setTimeout(() => to.write(piece), latencyMs)
      }
    }
    setTimeout(() => to.end(), latencyMs)
  }

  return {
    /** Opens a port that leads over the link to `host`, and returns its address. Both include the port. */
    async to(host: string): Promise<string> {
      const { hostname, port } = new URL(`tcp://${host}`)
      const server = createServer(near => {
        const far = connect(Number(port), hostname)
        for (const [from, to, turn] of [[near, far, up] as const, [far, near, down] as const]) {
          connections.add(from)
          from.on('error', () => {}).on('close', () => connections.delete(from) && to.destroy())
          carry(from, to, turn).catch(() => to.destroy())
        }
      })
      server.listen(0, '127.0.0.1')
      await once(server, 'listening')
      servers.push(server)
      return `127.0.0.1:${(server.address() as AddressInfo).port}`
    },
    /** Breaks all connections, as in a tunnel. */
    cut(): void {
      for (const connection of connections) connection.destroy()
    },
    stop(): void {
      this.cut()
      for (const server of servers) server.close()
    },
  }
}
