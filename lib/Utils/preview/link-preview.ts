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
/** What tells of a page stands near its beginning. */
const PAGE_LIMIT = 1024 * 1024
const PICTURE_LIMIT = 5 * 1024 * 1024
const PIXEL_LIMIT = 8_000_000

export interface PreviewOptions {
  thumbnailWidth?: number
  fetchOpts?: MediaRequestOptions
  logger?: Logger
  /** Sends the page's picture as an upload of its own, instead of a small one within the message. */
  uploadImage?: MediaUploadFunction
}

/** Each page being read takes a connection and memory, and a host sends to a thousand guests at once. */
const READ_AT_ONCE = 16
const reading = new Semaphore(READ_AT_ONCE)

/** Gives the preview of a web page, or nothing when the page has no title. */
export async function getUrlInfo(
  text: string,
  options: PreviewOptions = { thumbnailWidth: THUMBNAIL_WIDTH_PX },
): Promise<UrlInfo | undefined> {
  const make = () => reading.runExclusive(() => previewPage(text, options))
  return options.uploadImage ? make() : shareRecent(`page ${options.thumbnailWidth} ${text}`, make, isComplete)
}

/** What a preview lacks may be missing only for the moment: after a 503, or with a picture that came too late. */
const isComplete = (info: UrlInfo | undefined) => !!info && (!info.originalThumbnailUrl || !!info.jpegThumbnail)

const COMPLETE_TTL_MS = 10 * 60_000
const INCOMPLETE_TTL_MS = 3000

/** What was made of the pages and pictures seen last. Guests get the same link, or links to pages with one picture. */
const recent = new LRUCache<string, Promise<unknown>>({ max: 64, ttl: COMPLETE_TTL_MS })

function shareRecent<T>(id: string, make: () => Promise<T>, isLasting = (_: T) => true): Promise<T> {
  const known = recent.get(id) as Promise<T> | undefined
  if (known) return known
  const made = make()
  recent.set(id, made)
  made.then(
    result => isLasting(result) || recent.set(id, made, { ttl: INCOMPLETE_TTL_MS }),
    // The next guest's may work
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
    // The whole address is part of what the user wrote
    logger?.debug({ err: (error as Error).stack, url: address.origin }, 'error in generating thumbnail')
  }
  return info
}

/** Its bytes are handed over, not its address: that would be taken for a file of this device just as well. */
async function uploadPicture(
  image: URL,
  request: PublicRequest,
  upload: MediaUploadFunction,
  logger: Logger | undefined,
): Promise<UrlInfo['highQualityThumbnail']> {
  const bytes = await fetchPicture(image, request)
  // With null it goes up without being opened here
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

/** Does it unfold to so few pixels that it can be scaled here? */
function isSmall(picture: Uint8Array): boolean {
  const size = readPictureHeader(picture)?.size
  return !!size && size.width * size.height <= PIXEL_LIMIT
}

const isWeb = ({ protocol }: URL) => protocol === 'https:' || protocol === 'http:'

/** A page may pass its visitors on between its name with and without "www.", and no further. */
const isSameSite = (from: URL, to: URL) => bareHost(from) === bareHost(to)
const bareHost = ({ hostname }: URL) => hostname.replace(/^www\./, '')
