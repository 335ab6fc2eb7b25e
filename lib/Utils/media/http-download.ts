import { setMaxListeners } from 'node:events'
import { Readable } from 'node:stream'
import type { MediaRequestOptions } from '../../Types/http'
import { StatusError } from '../../Types/status-error'
import { startTimeout, timedOut } from '../common/timing'

/** The idle timeout: a request that has transferred no byte for this long fails. */
export const IDLE_LIMIT_MS = 60_000

/** The same options, with a signal that is also aborted when the socket ends. */
export function abortOnEnd(options: MediaRequestOptions, ended: AbortSignal): MediaRequestOptions {
  const signal = options.signal ? AbortSignal.any([options.signal, ended]) : ended
  // Every request of the socket adds a listener to it
  setMaxListeners(0, signal)
  return { ...options, signal }
}

const MAX_REDIRECTS = 5

/** Resolves a redirect's target. Throws on too many redirects, or on a downgrade from https. */
export function redirectTarget(location: string, from: URL, redirects: number): URL {
  if (redirects >= MAX_REDIRECTS) throw new Error('Too many redirects')
  const target = new URL(location, from)
  if (!['https:', from.protocol].includes(target.protocol))
    throw new Error(`Refused a redirect to ${target.protocol}//${target.host}`)
  return target
}

/** Returns the status, and the body as a stream that errors when the host exceeds the idle timeout. */
export async function openDownload(
  url: string | URL,
  { headers, dispatcher, signal, timeLimitMs }: MediaRequestOptions = {},
): Promise<{ status: number; stream: Readable }> {
  const request = new AbortController()
  const stop = () => request.abort(signal?.reason)
  const onTimeout = () => request.abort(timedOut({ url: String(url) }))
  const cancelLimit = timeLimitMs ? startTimeout(onTimeout, timeLimitMs) : undefined
  let cancelIdle = startTimeout(onTimeout, IDLE_LIMIT_MS)
  const release = () => {
    cancelLimit?.()
    cancelIdle()
    signal?.removeEventListener('abort', stop)
  }
  signal?.addEventListener('abort', stop)

  try {
    signal?.throwIfAborted()
    const response = await follow(new URL(url), { headers: new Headers(headers), dispatcher, signal: request.signal })
    if (!response.ok) {
      throw new StatusError(`Failed to fetch stream from ${url}`, { statusCode: response.status, data: { url } })
    }
    cancelIdle()

    const body = response.body?.getReader()
    const stream = new Readable({
      // The idle timer runs only during a read, so backpressure from the consumer doesn't count
      read() {
        if (!body) return void this.push(null)
        cancelIdle = startTimeout(onTimeout, IDLE_LIMIT_MS)
        const piece = body.read().finally(cancelIdle)
        piece.then(({ value = null }) => this.push(value)).catch(error => this.destroy(error))
      },
      // Abort at once, or a stalled host would keep the connection open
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
