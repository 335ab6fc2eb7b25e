import { createDecipheriv, createHmac } from 'node:crypto'
import { PassThrough, pipeline, type Readable } from 'node:stream'
import type { MediaType } from '../../Defaults/media'
import { settings } from '../../Defaults/settings'
import type { DownloadableMedia, MediaDownloadOptions } from '../../Types/message-content'
import { StatusError } from '../../Types/status-error'
import { openDownload } from './http-download'
import { MAC_LENGTH } from './media-encryption'
import { getMediaKeys, type MediaCipherKeys } from './media-keys'
import { ignoreErrorEvent } from './media-source'

export function getUrlFromDirectPath(directPath: string, host = settings.mediaHost): string {
  // Without its leading "/" the path would extend the host name, and so choose another host
  if (!/^\/(?!\/)/.test(directPath)) throw new StatusError('Invalid direct path', { statusCode: 400 })
  return `https://${host}${directPath}`
}

/** Downloads the media that a message or another record refers to, and returns a stream of its plaintext. */
export async function downloadContentFromMessage(
  { mediaKey, directPath, url }: DownloadableMedia,
  type: MediaType,
  options: MediaDownloadOptions = {},
): Promise<Readable> {
  const ownUrl = url?.startsWith('https://') && URL.canParse(url) ? new URL(url) : undefined
  const source = directPath ? getUrlFromDirectPath(directPath, options.host ?? ownUrl?.host) : ownUrl
  if (!source) throw new StatusError('No valid media URL or directPath present in message', { statusCode: 400 })
  return downloadEncryptedContent(source, getMediaKeys(mediaKey, type), options)
}

const BLOCK_LENGTH = 16
const blockStart = (place: number) => place - (place % BLOCK_LENGTH)

/**
 * CBC needs the previous ciphertext block as IV, so a range starts one block early. Only a download of the whole file
 * is verified: on a wrong MAC the stream errors at its end, after the plaintext has been emitted.
 */
export async function downloadEncryptedContent(
  url: string | URL,
  keys: MediaCipherKeys,
  { startByte = 0, endByte, options }: MediaDownloadOptions = {},
): Promise<Readable> {
  const start = Math.max(0, blockStart(startByte) - BLOCK_LENGTH)
  const end = endByte ? blockStart(endByte) + BLOCK_LENGTH : undefined
  const headers = new Headers(options?.headers)
  headers.set('origin', settings.origin)
  const isRange = start > 0 || end !== undefined
  if (isRange) headers.set('range', `bytes=${start}-${end ?? ''}`)

  const { status, stream } = await openDownload(url, { ...options, headers: Object.fromEntries(headers) })
  if (isRange && status !== 206) {
    stream.destroy()
    throw new StatusError('The media host ignored the range', { data: { url } })
  }

  const firstByte = start && start + BLOCK_LENGTH
  const plain = pipeline(
    stream,
    source => trimToRange(decrypt(source, keys, { start, end }), { firstByte, startByte, endByte }),
    new PassThrough(),
    () => {},
  )
  return ignoreErrorEvent(plain)
}

async function* decrypt(
  source: AsyncIterable<Uint8Array>,
  { iv, cipherKey, macKey }: MediaCipherKeys,
  { start, end }: { start: number; end: number | undefined },
): AsyncGenerator<Uint8Array> {
  const hmac = createHmac('sha256', macKey).update(iv)
  // A range with an end has no padding to remove
  const decipherFrom = (iv: Uint8Array) => createDecipheriv('aes-256-cbc', cipherKey, iv).setAutoPadding(!end)
  let decipher = start ? undefined : decipherFrom(iv)
  /** Bytes that can't be decrypted yet: the block that serves as IV, or a tail that may be the MAC. */
  let held: Uint8Array = Buffer.alloc(0)

  for await (const piece of source) {
    held = Buffer.concat([held, piece])
    if (!decipher) {
      if (held.length < BLOCK_LENGTH) continue
      decipher = decipherFrom(held.subarray(0, BLOCK_LENGTH))
      held = held.subarray(BLOCK_LENGTH)
    }
    const ciphertext = end ? held : held.subarray(0, -MAC_LENGTH)
    held = held.subarray(ciphertext.length)
    hmac.update(ciphertext)
    yield decipher.update(ciphertext)
  }

  if (end) return
  if (!start && !hmac.digest().subarray(0, MAC_LENGTH).equals(held)) throw new Error('The media file has a wrong MAC')
  if (decipher) yield decipher.final()
}

/** Yields the bytes from `startByte` up to `endByte`; the first chunk begins at offset `firstByte`. */
async function* trimToRange(
  pieces: AsyncIterable<Uint8Array>,
  { firstByte, startByte, endByte }: { firstByte: number; startByte: number; endByte: number | undefined },
): AsyncGenerator<Uint8Array> {
  let place = firstByte
  for await (const piece of pieces) {
    yield piece.subarray(Math.max(0, startByte - place), endByte ? Math.max(0, endByte - place) : undefined)
    place += piece.length
  }
}
