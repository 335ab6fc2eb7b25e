import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { type Agent, request as httpsRequest } from 'node:https'
import { pipeline } from 'node:stream/promises'
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { LRUCache } from 'lru-cache'
import { MEDIA_PATH_MAP } from '../../Defaults/media'
import { settings } from '../../Defaults/settings'
import type { SocketConfig } from '../../Types/config'
import type { Logger } from '../../Types/logger'
import type { MediaConn, MediaUploadFunction } from '../../Types/message-content'
import { StatusError } from '../../Types/status-error'
import { IDLE_LIMIT_MS, readUpTo, redirectTarget } from './http-download'
import { drainTimeMs, makeUplink } from './uplink'

/** A media host's JSON reply to an upload. */
interface UploadReply {
  url?: string
  direct_path?: string
  meta_hmac?: string
  fbid?: number | string
  ts?: number
}

/** A file's hash as base64url, the form in the upload URL. */
export const encodeBase64EncodedStringForUpload = (base64: string): string =>
  Buffer.from(base64, 'base64').toString('base64url')

class UploadTimeout extends Error {}

const failedOnAllHosts = () => new StatusError('Media upload failed on all hosts')

const STALL_TTL_MS = 10 * 60_000

/** Returns a socket's upload function. It tries the custom hosts, then the service's, until one accepts the file. */
export function getWAUploadToServer(
  {
    customUploadHosts,
    fetchAgent,
    logger,
    options,
  }: Pick<SocketConfig, 'customUploadHosts' | 'fetchAgent' | 'logger' | 'options'>,
  refreshMediaConn: (forceGet: boolean) => Promise<MediaConn>,
): MediaUploadFunction {
  const uplink = makeUplink()
  /** Hosts that stalled are tried last for a while: detecting a stall takes minutes, for each file of a batch. */
  const stalled = new LRUCache<string, true>({ max: 16, ttl: STALL_TTL_MS })
  /**
   * The latest upload that stalled on every host: the start of its last attempt, and its timeout. Uploads with the same
   * timeout that were queued by then fail too, or each would wait for every host to time out. All others try the hosts.
   */
  let outage: { at: number; timeoutMs?: number } | undefined

  return async (filePath, { orderedAt = performance.now(), inTurn = upload => upload(), ...file }) => {
    const failInOutage = () => {
      if (outage && orderedAt <= outage.at && file.timeoutMs === outage.timeoutMs) throw failedOnAllHosts()
    }
    const { size } = await stat(filePath)
    failInOutage()
    const upload = () => {
      failInOutage()
      return tryHosts(filePath, size, file)
    }
    return uplink.run(size, () => inTurn(upload))
  }

  async function tryHosts(
    filePath: string,
    size: number,
    { mediaType, fileEncSha256B64, timeoutMs }: Parameters<MediaUploadFunction>[1],
  ): ReturnType<MediaUploadFunction> {
    let connection = await refreshMediaConn(false)
    const hosts = [...customUploadHosts, ...connection.hosts]
    hosts.sort((a, b) => Number(stalled.has(a.hostname)) - Number(stalled.has(b.hostname)))
    const token = encodeBase64EncodedStringForUpload(fileEncSha256B64)
    const headers = new Headers(options.headers)
    headers.set('content-type', 'application/octet-stream')
    headers.set('origin', settings.origin)

    let stalls = 0
    for (const [index, { hostname }] of hosts.entries()) {
      logger.debug(`uploading to "${hostname}"`)
      const start = performance.now()
      let reply: UploadReply | undefined
      try {
        const url = new URL(`https://${hostname}${MEDIA_PATH_MAP[mediaType]}/${token}`)
        url.search = `auth=${encodeURIComponent(connection.auth)}&token=${token}`
        const upload = { url, filePath, headers, timeoutMs, agent: fetchAgent, signal: options.signal }
        reply = await uploadMedia({ ...upload, bytesInFlight: uplink.bytesInFlight }, logger)
        if (reply?.url || reply?.direct_path) {
          uplink.adjustWindow(size, performance.now() - start)
          const { url: mediaUrl, direct_path: directPath, meta_hmac, fbid, ts } = reply
          return { mediaUrl, directPath, meta_hmac, fbid, ts }
        }
        // The host may have refused the auth token, so get a new one for the next host
        connection = await refreshMediaConn(true)
        throw new Error(`upload failed, reason: ${JSON.stringify(reply)}`)
      } catch (error) {
        options.signal?.throwIfAborted()
        if (error instanceof UploadTimeout) {
          stalled.set(hostname, true)
          if (++stalls === hosts.length) outage = { at: start, timeoutMs }
        }
        const next = index < hosts.length - 1 ? ', retrying...' : ''
        logger.warn({ trace: (error as Error).stack, uploadResult: reply }, `Error in uploading to ${hostname} ${next}`)
      }
    }
    throw failedOnAllHosts()
  }
}

interface Upload {
  url: URL | string
  filePath: string
  headers: RequestInit['headers']
  /** An idle timeout; with a `fetch` dispatcher, a timeout for the whole upload. */
  timeoutMs?: number
  agent?: Agent | Dispatcher
  signal?: AbortSignal
  /** The total size of the uploads in flight, this one included. */
  bytesInFlight?: () => number
}

/** The connection pool of `fetch`. It is not interchangeable with a `node:https` agent. */
type Dispatcher = NonNullable<RequestInit['dispatcher']>
const isDispatcher = (agent: Upload['agent']): agent is Dispatcher => !!agent && 'dispatch' in agent

/** Uploads a file and returns the host's reply, or `undefined` if that is not JSON. */
export function uploadMedia(upload: Upload, logger?: Logger): Promise<UploadReply | undefined> {
  const isForFetch = isDispatcher(upload.agent)
  logger?.debug(`uploading with ${isForFetch ? 'fetch' : 'streaming http'}`)
  return isForFetch ? uploadWithFetch(upload) : uploadWithStreamingHttp(upload)
}

const MAX_REPLY_LENGTH = 1024 * 1024

export async function uploadWithStreamingHttp(upload: Upload, redirects = 0): Promise<UploadReply | undefined> {
  const { statusCode = 0, location, text } = await post(upload)
  if (statusCode >= 300 && statusCode < 400 && location) {
    const url = redirectTarget(location, new URL(upload.url), redirects)
    return uploadWithStreamingHttp({ ...upload, url }, redirects + 1)
  }
  return readReply(text)
}

function readReply(text: string): UploadReply | undefined {
  try {
    // A number of more than 15 digits may be rounded, so a long id is read as text
    return JSON.parse(text.replace(/("fbid"\s*:\s*)(\d{16,})/, '$1"$2"'))
  } catch {
    return undefined
  }
}

/** `fetch` keeps the whole body in memory until the host has answered, and can't resend it after a redirect. */
export async function uploadWithFetch(upload: Upload): Promise<UploadReply | undefined> {
  const { url, filePath, headers, timeoutMs, agent, signal } = upload
  const { size } = await stat(filePath)
  const request = new AbortController()
  const stall = watchForStall(upload, size, error => request.abort(error))
  // A caller's timeout covers the whole upload, so progress doesn't restart it
  const pieces = readPieces(filePath, () => timeoutMs || stall.restart())
  try {
    const response = await fetch(url, {
      method: 'POST',
      headers,
      body: pieces,
      duplex: 'half',
      redirect: 'error',
      dispatcher: isDispatcher(agent) ? agent : undefined,
      signal: AbortSignal.any([request.signal, ...(signal ? [signal] : [])]),
    })
    return response.body ? readReply((await readUpTo(response.body, MAX_REPLY_LENGTH)).toString()) : undefined
  } finally {
    stall.stop()
    request.abort()
    // Otherwise it would go on reading to the end of the file
    await pieces.return()
  }
}

async function post(upload: Upload): Promise<{ statusCode?: number; location?: string; text: string }> {
  const { url, filePath, headers, agent, signal } = upload
  const { size } = await stat(filePath)
  const request = httpsRequest(url, {
    method: 'POST',
    headers: { ...Object.fromEntries(new Headers(headers)), 'content-length': size },
    agent: isDispatcher(agent) ? undefined : agent,
    signal,
  })
  // Not Node's socket timeout, which takes twice as long to fire when a connection stalls in mid-write
  const stall = watchForStall(upload, size, error => request.destroy(error))
  try {
    const response = await new Promise<IncomingMessage>((resolve, reject) => {
      request.once('response', resolve)
      // The pipeline rejects only while the file is being sent; the request can fail after that too
      request.on('error', reject)
      pipeline(readPieces(filePath, stall.restart, size), request).catch(reject)
    })
    const text = (await readUpTo(response, MAX_REPLY_LENGTH)).toString()
    return { statusCode: response.statusCode, location: response.headers.location, text }
  } catch (error) {
    // The host may have closed a keep-alive connection just as it was reused. That is no fault of the host: retry
    if (request.reusedSocket && (error as NodeJS.ErrnoException).code === 'ECONNRESET') return post(upload)
    throw error
  } finally {
    stall.stop()
    // The answer may be read just before the last write's callback. Destroyed then, the connection could not be reused
    if (request.writableEnded && !request.writableFinished) await yieldToEventLoop()
    // A host may answer before it has the whole file; the rest is not sent
    request.destroy()
  }
}

/**
 * The idle timeout. Progress is visible only as far as the kernel's send buffer, so unless the caller has set a
 * timeout, it is extended by the time that the buffer takes to drain on the slowest link.
 */
function watchForStall({ timeoutMs, bytesInFlight }: Upload, size: number, abort: (error: Error) => void) {
  let timer: NodeJS.Timeout | undefined
  let stopped = false
  const after = (ms: number, then: () => void) => {
    clearTimeout(timer)
    if (!stopped) timer = setTimeout(then, ms)
  }
  const onTimeout = () => abort(new UploadTimeout('Upload timeout'))
  const awaitDrain = () => after(drainTimeMs(bytesInFlight?.() ?? size), onTimeout)
  const restart = () => (timeoutMs ? after(timeoutMs, onTimeout) : after(IDLE_LIMIT_MS, awaitDrain))
  restart()
  return {
    restart,
    stop(): void {
      stopped = true
      clearTimeout(timer)
    },
  }
}

/** Streams the file, and calls `onTaken` for each chunk that the consumer pulls. */
async function* readPieces(filePath: string, onTaken: () => void, length = Number.POSITIVE_INFINITY) {
  let left = length
  for await (const piece of createReadStream(filePath, { end: Math.max(0, length - 1) })) {
    onTaken()
    yield piece
    left -= piece.length
    // Without waiting for the file to close: the host may answer before that, and the connection of a request that has
    // not ended can't be kept
    if (left <= 0) return
  }
}
