import { Semaphore } from 'async-mutex'
import { LRUCache } from 'lru-cache'
import type { MediaRequestOptions } from '../../Types/http'
import type { Logger } from '../../Types/logger'
import type { MediaUploadFunction, UrlInfo } from '../../Types/message-content'
import { readPictureHeader } from '../media/picture-header'
import { prepareWAMessageMedia } from '../media/prepare-media-message'
import { extractImageThumb } from '../media/thumbnails'
import { fetchPublic, type PublicRequest } from './public-web'
import { readPage } from './web-page'

const THUMBNAIL_WIDTH_PX = 192
/** For the page, its redirects and its picture together. */
const TIME_LIMIT_MS = 3000
/** A page's metadata is near its beginning. */
const PAGE_LIMIT = 1024 * 1024
const PICTURE_LIMIT = 5 * 1024 * 1024
const PIXEL_LIMIT = 8_000_000

export interface PreviewOptions {
  thumbnailWidth?: number
  fetchOpts?: MediaRequestOptions
  logger?: Logger
  /** Uploads the page's picture as a high-quality thumbnail, beside the small inline one. */
  uploadImage?: MediaUploadFunction
}

/** Each fetch holds a connection and memory, and a host sends to a thousand guests at once. */
const READ_AT_ONCE = 16
const reading = new Semaphore(READ_AT_ONCE)

/** Returns the link preview of a page, or `undefined` if its status is not 200, it is not HTML or it has no title. */
export async function getUrlInfo(
  text: string,
  options: PreviewOptions = { thumbnailWidth: THUMBNAIL_WIDTH_PX },
): Promise<UrlInfo | undefined> {
  const make = () => reading.runExclusive(() => previewPage(text, options))
  return options.uploadImage ? make() : shareRecent(`page ${options.thumbnailWidth} ${text}`, make, isComplete)
}

/** An incomplete preview may be transient (a 503, a picture that timed out), so it is cached only briefly. */
const isComplete = (info: UrlInfo | undefined) => !!info && (!info.originalThumbnailUrl || !!info.jpegThumbnail)

const COMPLETE_TTL_MS = 10 * 60_000
const INCOMPLETE_TTL_MS = 3000

/** Recent previews and thumbnails, pending ones too. Guests get the same link, or pages that share a picture. */
const recent = new LRUCache<string, Promise<unknown>>({ max: 64, ttl: COMPLETE_TTL_MS })

function shareRecent<T>(id: string, make: () => Promise<T>, isLasting = (_: T) => true): Promise<T> {
  const known = recent.get(id) as Promise<T> | undefined
  if (known) return known
  const made = make()
  recent.set(id, made)
  made.then(
    result => isLasting(result) || recent.set(id, made, { ttl: INCOMPLETE_TTL_MS }),
    // Errors are not cached: the next attempt may work
    () => recent.delete(id),
  )
  return made
}

async function previewPage(
  text: string,
  { thumbnailWidth, fetchOpts: { timeout = TIME_LIMIT_MS, headers, signal } = {}, logger, uploadImage }: PreviewOptions,
): Promise<UrlInfo | undefined> {
  signal?.throwIfAborted()
  const address = new URL(/^https?:\/\//.test(text) ? text : `https://${text}`)
  const request = { headers, signal: AbortSignal.timeout(timeout) }

  const page = await fetchPublic(address, { ...request, limit: PAGE_LIMIT, mayFollow: isSameSite })
  if (!page || !/html/i.test(page.contentType)) return undefined
  const { title, description, images } = await readPage(page.bytes, page.contentType, request.signal)
  if (!title) return undefined

  const info: UrlInfo = { 'canonical-url': page.url.href, 'matched-text': text, title, description }
  const image = images
    .flatMap(image => (URL.canParse(image, page.url.href) ? new URL(image, page.url) : []))
    .find(isWeb)
  if (!image) return info
  info.originalThumbnailUrl = image.href
  if (uploadImage) {
    const highQualityThumbnail = await uploadPicture(image, request, uploadImage, logger)
    return { ...info, highQualityThumbnail, jpegThumbnail: highQualityThumbnail?.jpegThumbnail ?? undefined }
  }
  try {
    info.jpegThumbnail = await shareRecent(`picture ${thumbnailWidth} ${image}`, async () => {
      const bytes = await fetchPicture(image, request)
      if (!isSmall(bytes)) throw new Error('The picture is of an unknown or excessive size')
      return (await extractImageThumb(bytes, thumbnailWidth)).buffer
    })
  } catch (error) {
    // Only the origin: the full URL is message text, and must not be logged
    logger?.debug({ err: (error as Error).stack, url: address.origin }, 'error in generating thumbnail')
  }
  return info
}

/** Passes bytes on, not the URL: the media code would fetch that without the SSRF check, or open a local file. */
async function uploadPicture(
  image: URL,
  request: PublicRequest,
  upload: MediaUploadFunction,
  logger: Logger | undefined,
): Promise<UrlInfo['highQualityThumbnail']> {
  const bytes = await fetchPicture(image, request)
  // `jpegThumbnail: null` uploads it without decoding it here
  const content = isSmall(bytes)
    ? { image: bytes }
    : { image: bytes, jpegThumbnail: null, ...readPictureHeader(bytes)?.size }
  const { imageMessage } = await prepareWAMessageMedia(content, { upload, mediaTypeOverride: 'thumbnail-link', logger })
  return imageMessage ?? undefined
}

async function fetchPicture(image: URL, request: PublicRequest): Promise<Uint8Array> {
  const file = await fetchPublic(image, { ...request, limit: PICTURE_LIMIT })
  if (!file || file.bytes.length === PICTURE_LIMIT) throw new Error('The picture is not there, or too large')
  return file.bytes
}

/** True if its header declares few enough pixels to decode it here. */
function isSmall(picture: Uint8Array): boolean {
  const size = readPictureHeader(picture)?.size
  return !!size && size.width * size.height <= PIXEL_LIMIT
}

const isWeb = ({ protocol }: URL) => protocol === 'https:' || protocol === 'http:'

/** A page may redirect only to its own host, with or without "www.". */
const isSameSite = (from: URL, to: URL) => bareHost(from) === bareHost(to)
const bareHost = ({ hostname }: URL) => hostname.replace(/^www\./, '')
