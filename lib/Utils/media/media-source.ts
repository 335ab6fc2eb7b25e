import { createReadStream } from 'node:fs'
import { Readable } from 'node:stream'
import type { MediaRequestOptions } from '../../Types/http'
import type { WAMediaUpload } from '../../Types/message-content'
import { StatusError } from '../../Types/status-error'
import { openDownload, readUpTo } from './http-download'

export interface MediaStream {
  stream: Readable
  type: 'buffer' | 'readable' | 'remote' | 'file'
}

/** The callers' own streams that are being read, or have been. */
const used = new WeakSet<Readable>()

/** Opens media as a stream: from bytes, a stream, a data URL, an http(s) URL or a file. */
export async function getStream(media: WAMediaUpload, options?: MediaRequestOptions): Promise<MediaStream> {
  if (media instanceof Uint8Array) return { stream: toReadable(media), type: 'buffer' }
  if ('stream' in media) {
    // When a caller reuses one stream for several guests, each would get a part of the file, or an empty one
    if (media.stream.readableEnded || used.has(media.stream)) throw new StatusError('The stream has been read already')
    used.add(media.stream)
    return { stream: ignoreErrorEvent(media.stream), type: 'readable' }
  }

  const url = String(media.url)
  if (url.startsWith('data:'))
    return { stream: toReadable(Buffer.from(url.split(',')[1] ?? '', 'base64')), type: 'buffer' }
  if (/^https?:\/\//.test(url)) return { stream: await getHttpStream(url, options), type: 'remote' }
  return { stream: ignoreErrorEvent(createReadStream(url.startsWith('file:') ? new URL(url) : url)), type: 'file' }
}

/** Prevents an unhandled 'error' event from a stream that fails before it is read. Its reader still gets the error. */
export const ignoreErrorEvent = (stream: Readable): Readable => stream.on('error', () => {})

export const toReadable = (bytes: Uint8Array): Readable => Readable.from([bytes], { objectMode: false })

export const toBuffer = (stream: Readable): Promise<Buffer> => readUpTo(stream, Number.POSITIVE_INFINITY)

export const getHttpStream = async (url: string | URL, options?: MediaRequestOptions): Promise<Readable> =>
  (await openDownload(url, options)).stream
