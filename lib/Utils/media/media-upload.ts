import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { type Agent, request as httpsRequest } from 'node:https'
import { pipeline } from 'node:stream/promises'
import { LRUCache } from 'lru-cache'
import { MEDIA_PATH_MAP } from '../../Defaults/media'
import { settings } from '../../Defaults/settings'
import type { SocketConfig } from '../../Types/config'
import type { Logger } from '../../Types/logger'
import type { MediaConn, MediaUploadFunction } from '../../Types/message-content'
import { StatusError } from '../../Types/status-error'
import { IDLE_LIMIT_MS, readUpTo, redirectTarget } from './http-download'
import { drainTimeMs, makeUplink } from './uplink'

/** What a media host says of a file that it has taken. */
interface UploadReply {
  url?: string
  direct_path?: string
  meta_hmac?: string
  fbid?: number
  ts?: number
}

/** The hash of a file as it stands in its address. */
export const encodeBase64EncodedStringForUpload = (base64: string): string =>
  Buffer.from(base64, 'base64').toString('base64url')

class UploadTimeout extends Error {}

const STALL_TTL_MS = 10 * 60_000

/** Gives the upload of one socket: it tries the configured hosts, then the service's, until one has taken the file. */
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
  /** These are tried last for a while: it takes minutes to find a stall, and a batch would wait for each picture. */
  const stalled = new LRUCache<string, true>({ max: 16, ttl: STALL_TTL_MS })
  return async (filePath, file) => {
    const { size } = await stat(filePath)
    return uplink.run(size, () => tryHosts(filePath, size, file))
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

    for (const [index, { hostname }] of hosts.entries()) {
      logger.debug(`uploading to "${hostname}"`)
      let reply: UploadReply | undefined
      try {
        const url = new URL(`https://${hostname}${MEDIA_PATH_MAP[mediaType]}/${token}`)
        url.search = `auth=${encodeURIComponent(connection.auth)}&token=${token}`
        const upload = { url, filePath, headers, timeoutMs, agent: fetchAgent, signal: options.signal }
        const start = performance.now()
        reply = await uploadMedia({ ...upload, bytesInFlight: uplink.bytesInFlight }, logger)
        if (reply?.url || reply?.direct_path) {
          uplink.noteArrival(size, performance.now() - start)
          const { url: mediaUrl, direct_path: directPath, meta_hmac, fbid, ts } = reply
          return { mediaUrl, directPath, meta_hmac, fbid, ts }
        }
        // The host may have refused the credential, so the next one is offered a new one
        connection = await refreshMediaConn(true)
        throw new Error(`upload failed, reason: ${JSON.stringify(reply)}`)
      } catch (error) {
        options.signal?.throwIfAborted()
        if (error instanceof UploadTimeout) stalled.set(hostname, true)
        const next = index < hosts.length - 1 ? ', retrying...' : ''
        logger.warn({ trace: (error as Error).stack, uploadResult: reply }, `Error in uploading to ${hostname} ${next}`)
      }
    }
    throw new StatusError('Media upload failed on all hosts')
  }
}

interface Upload {
  url: URL | string
  filePath: string
  headers: RequestInit['headers']
  /** How long the upload may stand still. */
  timeoutMs?: number
  agent?: Agent | Dispatcher
  signal?: AbortSignal
  /** The size of all files that share the link now, this one included. */
  bytesInFlight?: () => number
}

/** What connections are made through by `fetch`, which has no use for the other client's agents, nor they for it. */
type Dispatcher = NonNullable<RequestInit['dispatcher']>
const isDispatcher = (agent: Upload['agent']): agent is Dispatcher => !!agent && 'dispatch' in agent

/** Sends a file to a host and gives its reply, or nothing when that is no JSON. */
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
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** It holds what it has sent in memory until the host has answered, and can't send a file again after a redirect. */
export async function uploadWithFetch(upload: Upload): Promise<UploadReply | undefined> {
  const { url, filePath, headers, timeoutMs, agent, signal } = upload
  const { size } = await stat(filePath)
  const request = new AbortController()
  const stall = watchForStall(upload, size, error => request.abort(error))
  // A limit that the caller sets is for the whole upload
  const pieces = readPieces(filePath, () => timeoutMs || stall.restart())
  try {
    const response = await fetch(url, {
      method: 'POST',
      headers,
      body: ReadableStream.from(pieces),
      duplex: 'half',
      redirect: 'error',
      dispatcher: isDispatcher(agent) ? agent : undefined,
      signal: AbortSignal.any([request.signal, ...(signal ? [signal] : [])]),
    })
    return response.body ? readReply((await readUpTo(response.body, MAX_REPLY_LENGTH)).toString()) : undefined
  } finally {
    stall.stop()
    request.abort()
    // It would read on to the end of the file, for nobody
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
  // The platform's own limit lets a connection that has stopped in the middle of a file stand still for twice as long
  const stall = watchForStall(upload, size, error => request.destroy(error))
  try {
    const response = await new Promise<IncomingMessage>((resolve, reject) => {
      request.once('response', resolve)
      // Two ends to watch: the pipeline fails while the file is on its way, the request also after that
      request.on('error', reject)
      pipeline(readPieces(filePath, stall.restart, size), request).catch(reject)
    })
    const text = (await readUpTo(response, MAX_REPLY_LENGTH)).toString()
    return { statusCode: response.statusCode, location: response.headers.location, text }
  } catch (error) {
    // The host may have closed an idle connection just as it was taken up again. That says nothing about the host
    if (request.reusedSocket && (error as NodeJS.ErrnoException).code === 'ECONNRESET') return post(upload)
    throw error
  } finally {
    stall.stop()
    // A host may answer before it has the whole file; the rest stays here
    request.destroy()
  }
}

/**
 * The inactivity timeout. Progress can only be seen as far as the kernel's send buffer, so unless the caller has set a
 * limit, what may still lie there is given the time to leave on the slowest link.
 */
function watchForStall({ timeoutMs, bytesInFlight }: Upload, size: number, abort: (error: Error) => void) {
  let timer: NodeJS.Timeout | undefined
  let stopped = false
  const after = (ms: number, then: () => void) => {
    clearTimeout(timer)
    if (!stopped) timer = setTimeout(then, ms)
  }
  const giveUp = () => abort(new UploadTimeout('Upload timeout'))
  const awaitDrain = () => after(drainTimeMs(bytesInFlight?.() ?? size), giveUp)
  const restart = () => (timeoutMs ? after(timeoutMs, giveUp) : after(IDLE_LIMIT_MS, awaitDrain))
  restart()
  return {
    restart,
    stop(): void {
      stopped = true
      clearTimeout(timer)
    },
  }
}

/** Tells of each piece as it is taken. */
async function* readPieces(filePath: string, onTaken: () => void, length = Number.POSITIVE_INFINITY) {
  for await (const piece of createReadStream(filePath, { end: Math.max(0, length - 1) })) {
    onTaken()
    yield piece
  }
}
