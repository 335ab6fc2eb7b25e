/*
 * Runs HTTPS servers on loopback ports that accept uploads named by their hash and serve them back
 * from one shared map. Each request is recorded and then passes through `answer`, where the delay
 * and the configured fault come before any lookup or storage. The host's fields are read anew for
 * each request, so a test can change them while the server runs. Credentials are shared too: a
 * token issued once works on all the hosts.
 */
import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import type { SelfSigned } from './self-signed'

/** A media host, with its injectable faults. */
export interface MediaHost {
  /** Includes the port. */
  hostname: string
  /** "stall" never reads an upload and stops half-way through a download; "error" responds with 500. */
  fault?: 'stall' | 'error' | { redirectTo: string }
  /** Delays all responses until this resolves. */
  slowUntil?: Promise<unknown>
  /** The method and URL of each request so far. */
  requests: string[]
  /** How many connections have been opened to it. */
  connections: number
}

/** Starts the HTTPS hosts that `media_conn` lists. They all serve the same files. */
export async function startMediaHosts(files: Map<string, Buffer>, count: number, { key, certificate }: SelfSigned) {
  /** The valid upload auth tokens. Deleting one simulates its expiry. */
  const credentials = new Set<string>()

  async function start() {
    const host: MediaHost = { hostname: '', requests: [], connections: 0 }
    const server = createServer({ key, cert: certificate }, (request, response) => {
      host.requests.push(`${request.method} ${request.url}`)
      // A failure, such as an upload that breaks off midway, closes this response instead of
      // becoming an unhandled rejection.
      answer(request, response, host).catch(() => response.destroy())
    })
    server.on('secureConnection', () => host.connections++)
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    // Port 0 lets the system choose a free port, which is known only once the server is listening.
    host.hostname = `127.0.0.1:${(server.address() as AddressInfo).port}`
    return { host, server }
  }

  async function answer(request: IncomingMessage, response: ServerResponse, host: MediaHost): Promise<void> {
    const { pathname, searchParams } = new URL(`${request.url}`, `https://${host.hostname}`)
    if (host.slowUntil) await host.slowUntil
    if (host.fault === 'error') return sendJson(response, 500, { error: 'internal' })
    if (typeof host.fault === 'object') {
      // The request's absolute path replaces any path in `redirectTo`, so only the target's origin
      // counts, while the path and query are kept.
      response.writeHead(302, { location: new URL(`${request.url}`, host.fault.redirectTo).href }).end()
      return
    }
    if (request.method === 'GET') return download(request, response, pathname, host.fault === 'stall')
    // Returns without reading or responding, so the client waits until it gives up or the host
    // stops.
    if (host.fault === 'stall') return

    const file = await buffer(request)
    const token = pathname.slice(pathname.lastIndexOf('/') + 1)
    const hashMatches = createHash('sha256').update(file).digest('base64url') === token
    // The credential is judged before the hash, so a request that is wrong in both gets 401, not
    // 415.
    if (!credentials.has(`${searchParams.get('auth')}`)) return sendJson(response, 401, { error: 'unknown credential' })
    if (!hashMatches || searchParams.get('token') !== token) return sendJson(response, 415, { error: 'wrong hash' })
    // An upload to `/mms/image/abc` is stored as `/v/mms/image/abc`, the path under which
    // `download` looks it up.
    const directPath = `/v${pathname}`
    files.set(directPath, file)
    sendJson(response, 200, { url: `https://${host.hostname}${directPath}`, direct_path: directPath })
  }

  function download(request: IncomingMessage, response: ServerResponse, path: string, stalls: boolean): void {
    const file = files.get(path)
    if (!file) {
      sendJson(response, 404, { error: 'no such file' })
      return
    }
    // Understands a single range with a start. Other forms, such as `bytes=-500`, get the whole
    // file with status 200.
    const range = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '')
    const start = Number(range?.[1] ?? 0)
    // The range's end is inclusive, that of `subarray` is not: `bytes=2-5` of a 10-byte file gives
    // 4 bytes and `bytes 2-5/10`.
    const part = file.subarray(start, range?.[2] ? Number(range[2]) + 1 : undefined)
    response.writeHead(range ? 206 : 200, {
      'content-length': part.length,
      ...(range && { 'content-range': `bytes ${start}-${start + part.length - 1}/${file.length}` }),
    })
    // The headers have promised the whole part, so the client keeps waiting for the second half.
    if (stalls) response.write(part.subarray(0, part.length >> 1))
    else response.end(part)
  }

  const started = await Promise.all(Array.from({ length: count }, start))
  return {
    hosts: started.map(({ host }) => host),
    credentials,
    /** Issues an upload auth token. */
    issueCredential(): string {
      const credential = randomBytes(24).toString('base64')
      credentials.add(credential)
      return credential
    },
    async stop(): Promise<void> {
      for (const { server } of started) {
        server.close()
        // `close` does not end a response in progress, so a stalled one would keep its connection
        // open without this call.
        server.closeAllConnections()
      }
    },
  }
}
export type MediaHosts = Awaited<ReturnType<typeof startMediaHosts>>

function sendJson(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
}
