import type { IncomingHttpHeaders } from 'node:http'
import type { Readable } from 'node:stream'
import { Semaphore } from 'async-mutex'
import { LRUCache } from 'lru-cache'
import type { HttpHeaders, MediaRequestOptions } from '../../Types/http'
import type { Logger } from '../../Types/logger'
import type { MediaUploadFunction, UrlInfo } from '../../Types/message-content'
import { delayCancellable, startTimeout } from '../common/timing'
import { readUpTo } from '../media/http-download'
import { readPictureHeader } from '../media/picture-header'
import { isTransient, prepareWAMessageMedia } from '../media/prepare-media-message'
import { extractImageThumb } from '../media/thumbnails'
import { fetchPublic, isSameSite } from './public-web'
import { readPage } from './web-page'

const THUMBNAIL_WIDTH_PX = 192
/** For the page and its redirects. */
const TIME_LIMIT_MS = 3000
const PICTURE_TIME_LIMIT_MS = 10_000
/** A picture of which nothing has come for this long is not too large for the link: its connection has failed. */
const STALLED_MS = 8000
const PICTURE_LIMIT = 5 * 1024 * 1024
const PIXEL_LIMIT = 8_000_000

export interface PreviewOptions {
  thumbnailWidth?: number
  fetchOpts?: MediaRequestOptions
  logger?: Logger
  /** Uploads the page's picture as a high-quality thumbnail, beside the small inline one. */
  uploadImage?: MediaUploadFunction
}

/** A host sends to a thousand guests at once, and more pages than this slow each other past the time limit. */
const READ_AT_ONCE = 8
const reading = new Semaphore(READ_AT_ONCE)

/** Returns the link preview of a page, or `undefined` if its status is not 200, it is not HTML or it has no title. */
export async function getUrlInfo(
  text: string,
  options: PreviewOptions = { thumbnailWidth: THUMBNAIL_WIDTH_PX },
): Promise<UrlInfo | undefined> {
  const inTurn = (look: () => ReturnType<typeof previewPage>) =>
    reading.runExclusive(() => {
      // Not in the shared work: the end of a socket is no failure of the page
      options.fetchOpts?.signal?.throwIfAborted()
      return look()
    })
  const make = () => previewPage(text, options)
  if (options.uploadImage) return inTurn(make)

  const id = `page ${options.thumbnailWidth} ${text}`
  const last = recent.get(id) as Look<UrlInfo | undefined> | undefined
  if (last && !isDue(last)) return last.result
  const look = inTurn(() => shareRecent(id, make, isComplete))
  if (!last) return look
  const { delay, cancel } = delayCancellable(SECOND_LOOK_MS)
  return Promise.race([look, delay.then(() => last.result)]).finally(cancel)
}

/** A failure may be transient (a 503, a missing picture). A picture that is too large or can't be decoded is `undefined`. */
const isComplete = (info: UrlInfo | undefined) => !!info && (!info.originalThumbnailUrl || 'jpegThumbnail' in info)

const COMPLETE_TTL_MS = 10 * 60_000
/** A failure is cached for this many times as long as it took, to go on with while one caller looks again. */
const FAILURE_TTL_FACTOR = 20

interface Look<T> {
  result: Promise<T>
  /** When one caller looks again. Until they have a result, the others go on with this one. */
  dueAt: number
}
/** After this time that caller goes on too, or a dead page would hold up a host who orders for one guest at a time. */
const SECOND_LOOK_MS = 1000

/** Recent previews and thumbnails, pending ones too. Guests get the same link, or pages that share a picture. */
const recent = new LRUCache<string, Look<unknown>>({ max: 64, ttl: COMPLETE_TTL_MS })

const isDue = (look: Look<unknown>) => performance.now() >= look.dueAt

function shareRecent<T>(id: string, make: () => Promise<T>, isLasting = (_: T) => true): Promise<T> {
  const last = recent.get(id) as Look<T> | undefined
  if (last && !isDue(last)) return last.result
  const startedAt = performance.now()
  const made = make()
  // A second look that finds nothing takes nothing away
  const result = last
    ? made.then(
        value => (value || isLasting(value) ? value : last.result),
        () => last.result,
      )
    : made
  const look = { result: last?.result ?? result, dueAt: Number.POSITIVE_INFINITY }
  recent.set(id, look)
  const settle = (isFailure: boolean) => {
    look.result = result
    if (!isFailure) return
    const now = performance.now()
    // When Android has stopped the process meanwhile, it seems to have taken longer than the limits
    const tookMs = Math.min(now - startedAt, TIME_LIMIT_MS + PICTURE_TIME_LIMIT_MS)
    look.dueAt = now + tookMs
    // 0 would keep it for good
    recent.set(id, look, { ttl: FAILURE_TTL_FACTOR * tookMs || 1 })
  }
  result.then(
    value => settle(!isLasting(value)),
    () => settle(true),
  )
  return result
}

async function withinTime<T>(ms: number, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const limit = new AbortController()
  const cancel = startTimeout(() => limit.abort(), ms)
  try {
    return await work(limit.signal)
  } finally {
    cancel()
  }
}

async function previewPage(
  text: string,
  { thumbnailWidth, fetchOpts: { timeout = TIME_LIMIT_MS, headers } = {}, logger, uploadImage }: PreviewOptions,
): Promise<UrlInfo | undefined> {
  const address = new URL(/^https?:\/\//.test(text) ? text : `https://${text}`)
  const read = async (body: Readable, { 'content-type': type = '' }: IncomingHttpHeaders) =>
    /html/i.test(type) ? readPage(body, type) : undefined
  const page = await withinTime(timeout, signal =>
    fetchPublic(address, { headers, signal, read, mayFollow: isSameSite }),
  )
  if (!page?.content?.title) return undefined
  const { title, description, images } = page.content

  const info: UrlInfo = { 'canonical-url': page.url.href, 'matched-text': text, title, description }
  const image = images
    .flatMap(image => (URL.canParse(image, page.url.href) ? new URL(image, page.url) : []))
    .find(isWeb)
  if (!image) return info
  info.originalThumbnailUrl = image.href
  if (uploadImage) {
    const highQualityThumbnail = await uploadPicture(image, headers, uploadImage, logger)
    return { ...info, highQualityThumbnail, jpegThumbnail: highQualityThumbnail?.jpegThumbnail ?? undefined }
  }
  const logFailure = (error: unknown): undefined => {
    // Only the origin: the full URL is message text, and must not be logged
    logger?.debug({ err: (error as Error).stack, url: address.origin }, 'error in generating thumbnail')
  }
  try {
    info.jpegThumbnail = await shareRecent(`picture ${thumbnailWidth} ${image}`, async () => {
      const bytes = await fetchPicture(image, headers)
      return makeThumbnail(bytes, thumbnailWidth).catch(error => {
        if (isTransient(error)) throw error
        return logFailure(error)
      })
    })
  } catch (error) {
    logFailure(error)
  }
  return info
}

async function makeThumbnail(picture: Uint8Array | undefined, width: number | undefined): Promise<Buffer> {
  if (!picture || !isSmall(picture)) throw new Error('The picture is of an unknown or excessive size')
  return (await extractImageThumb(picture, width)).buffer
}

/** Passes bytes on, not the URL: the media code would fetch that without the SSRF check, or open a local file. */
async function uploadPicture(
  image: URL,
  headers: HttpHeaders | undefined,
  upload: MediaUploadFunction,
  logger: Logger | undefined,
): Promise<UrlInfo['highQualityThumbnail']> {
  const bytes = await fetchPicture(image, headers)
  if (!bytes) throw new Error('The picture is too large')
  // `jpegThumbnail: null` uploads it without decoding it here
  const content = isSmall(bytes)
    ? { image: bytes }
    : { image: bytes, jpegThumbnail: null, ...readPictureHeader(bytes)?.size }
  const { imageMessage } = await prepareWAMessageMedia(content, { upload, mediaTypeOverride: 'thumbnail-link', logger })
  return imageMessage ?? undefined
}

/** Returns `undefined` for a picture that is too large, or too large for this link: trying again would slow the link. */
async function fetchPicture(image: URL, headers: HttpHeaders | undefined): Promise<Uint8Array | undefined> {
  const file = await withinTime(PICTURE_TIME_LIMIT_MS, signal => {
    let arrivedAt = 0
    async function* watched(body: Readable) {
      for await (const piece of body) {
        arrivedAt = performance.now()
        yield piece
      }
    }
    const read = async (body: Readable, { 'content-length': length }: IncomingHttpHeaders) => {
      if (Number(length) >= PICTURE_LIMIT) return undefined
      const bytes = await readUpTo(watched(body), PICTURE_LIMIT).catch(error => {
        if (!signal.aborted || performance.now() - arrivedAt >= STALLED_MS) throw error
      })
      return bytes && bytes.length < PICTURE_LIMIT ? bytes : undefined
    }
    return fetchPublic(image, { headers, signal, read })
  })
  if (!file) throw new Error('The picture is not there')
  return file.content
}

/** True if its header declares few enough pixels to decode it here. */
function isSmall(picture: Uint8Array): boolean {
  const size = readPictureHeader(picture)?.size
  return !!size && size.width * size.height <= PIXEL_LIMIT
}

const isWeb = ({ protocol }: URL) => protocol === 'https:' || protocol === 'http:'
