import { setMaxListeners } from 'node:events'
import { Readable } from 'node:stream'
import type { MediaRequestOptions } from '../../Types/http'
import { StatusError } from '../../Types/status-error'
import { timedOut } from '../common/timing'

/** A request that has moved no byte for this long has failed. */
export const IDLE_LIMIT_MS = 60_000

/** The same options, for requests that end with their socket at the latest. */
export function untilEnded(options: MediaRequestOptions, ended: AbortSignal): MediaRequestOptions {
  const signal = options.signal ? AbortSignal.any([options.signal, ended]) : ended
  // All requests of the socket listen to it
  setMaxListeners(0, signal)
  return { ...options, signal }
}

const MAX_REDIRECTS = 5

/** Where a redirect leads. Nobody may lead a request off the encrypted web. */
export function redirectTarget(location: string, from: URL, redirects: number): URL {
  if (redirects >= MAX_REDIRECTS) throw new Error('Too many redirects')
  const target = new URL(location, from)
  if (!['https:', from.protocol].includes(target.protocol))
    throw new Error(`Refused a redirect to ${target.protocol}//${target.host}`)
  return target
}

/** The response's head, and its body as a stream that ends with an error when the host falls silent. */
export async function openDownload(
  url: string | URL,
  { headers, dispatcher, signal, timeLimitMs }: MediaRequestOptions = {},
): Promise<{ status: number; stream: Readable }> {
  const request = new AbortController()
  const stop = () => request.abort(signal?.reason)
  const giveUp = () => request.abort(timedOut({ url: String(url) }))
  const limit = timeLimitMs && setTimeout(giveUp, timeLimitMs)
  let timer = setTimeout(giveUp, IDLE_LIMIT_MS)
  const release = () => {
    clearTimeout(limit)
    clearTimeout(timer)
    signal?.removeEventListener('abort', stop)
  }
  signal?.addEventListener('abort', stop)

  try {
    signal?.throwIfAborted()
    const response = await follow(new URL(url), { headers: new Headers(headers), dispatcher, signal: request.signal })
    if (!response.ok) {
      throw new StatusError(`Failed to fetch stream from ${url}`, { statusCode: response.status, data: { url } })
    }
    clearTimeout(timer)

    const body = response.body?.getReader()
    const stream = new Readable({
      // The limit is on the host: time that the reader takes between two pieces doesn't count
      read() {
        if (!body) return void this.push(null)
        timer = setTimeout(giveUp, IDLE_LIMIT_MS)
        const piece = body.read().finally(() => clearTimeout(timer))
        piece.then(({ value = null }) => this.push(value)).catch(error => this.destroy(error))
      },
      // At once: a silent host would keep the link for as long as it is waited for
      destroy(error, done) {
        release()
        request.abort()
        done(error)
      },
    })
    return { status: response.status, stream }
  } catch (error) {
    release()
    request.abort()
    throw error
  }
}

async function follow(url: URL, init: RequestInit & { headers: Headers }, redirects = 0): Promise<Response> {
  const response = await fetch(url, { ...init, redirect: 'manual' })
  const location = response.status >= 300 && response.status < 400 && response.headers.get('location')
  if (!location) return response

  await response.body?.cancel()
  const target = redirectTarget(location, url, redirects)
  if (target.origin !== url.origin) {
    for (const secret of ['authorization', 'cookie']) init.headers.delete(secret)
  }
  return follow(target, init, redirects + 1)
}

/** Reads a stream to its end, or to this length, whichever comes first. */
export async function readUpTo(stream: AsyncIterable<Uint8Array>, length: number): Promise<Buffer> {
  const pieces: Uint8Array[] = []
  let missing = length
  for await (const piece of stream) {
    pieces.push(piece.subarray(0, missing))
    missing -= piece.length
    if (missing <= 0) break
  }
  return Buffer.concat(pieces)
}
