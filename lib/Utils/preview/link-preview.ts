import type { IncomingHttpHeaders } from 'node:http'
import type { Readable } from 'node:stream'
import { Semaphore } from 'async-mutex'
import type { HttpHeaders, MediaRequestOptions } from '../../Types/http'
import type { Logger } from '../../Types/logger'
import type { MediaUploadFunction, UrlInfo } from '../../Types/message-content'
import { startTimeout } from '../common/timing'
import { isTransient } from '../media/file-description'
import { readUpTo } from '../media/http-download'
import { readPictureHeader } from '../media/picture-header'
import { prepareWAMessageMedia } from '../media/prepare-media-message'
import { extractImageThumb } from '../media/thumbnails'
import { fetchPublic, isSameSite } from './public-web'
import { makeRevalidatingCache } from './revalidating-cache'
import { readPage } from './web-page'

const THUMBNAIL_WIDTH_PX = 192
/** For the page and its redirects. */
const PAGE_TIME_LIMIT_MS = 3000
const PICTURE_TIME_LIMIT_MS = 10_000
/** If a timed-out picture has sent nothing for this long, it has stalled. Otherwise it is too large for the link. */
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
const MAX_CONCURRENT_LOADS = 8
const loadSlots = new Semaphore(MAX_CONCURRENT_LOADS)

/** Returns the link preview of a page, or `undefined` if its status is not 200, it is not HTML or it has no title. */
export async function getUrlInfo(
  text: string,
  options: PreviewOptions = { thumbnailWidth: THUMBNAIL_WIDTH_PX },
): Promise<UrlInfo | undefined> {
  const load = (onPartial?: (partial: UrlInfo) => void) => previewPage(text, options, onPartial)
  const schedule = (run: () => ReturnType<typeof load>) =>
    loadSlots.runExclusive(() => {
      // Not in the coalesced load: the end of a socket is no failure of the page
      options.fetchOpts?.signal?.throwIfAborted()
      return run()
    })
  if (options.uploadImage) return schedule(load)
  const cached = await previews.get(`${options.thumbnailWidth} ${text}`, load, schedule)
  // A copy, since the caller may change it for one guest
  return cached && { ...cached }
}

const MAX_DOWNLOAD_MS = PAGE_TIME_LIMIT_MS + PICTURE_TIME_LIMIT_MS

/** Guests get the same link, or pages that share a picture. */
const previews = makeRevalidatingCache<UrlInfo | undefined>({
  // A picture that is too large or can't be decoded is `undefined`, one that failed is absent
  isComplete: info => !!info && (!info.originalThumbnailUrl || 'jpegThumbnail' in info),
  maxMeasuredMs: MAX_DOWNLOAD_MS,
  // Otherwise a dead page or picture would hold up an application that sends to one guest at a time
  maxWaitMs: 1000,
})
const thumbnails = makeRevalidatingCache<Uint8Array | undefined>({ maxMeasuredMs: MAX_DOWNLOAD_MS })

async function withTimeout<T>(ms: number, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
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
  { thumbnailWidth, fetchOpts: { timeout = PAGE_TIME_LIMIT_MS, headers } = {}, logger, uploadImage }: PreviewOptions,
  onPartial?: (partial: UrlInfo) => void,
): Promise<UrlInfo | undefined> {
  const address = new URL(/^https?:\/\//.test(text) ? text : `https://${text}`)
  const read = async (body: Readable, { 'content-type': type = '' }: IncomingHttpHeaders) =>
    /html/i.test(type) ? readPage(body, type) : undefined
  const page = await withTimeout(timeout, signal =>
    fetchPublic(address, { headers, signal, read, mayFollow: isSameSite }),
  )
  if (!page?.content?.title) return undefined
  const { title, description, images } = page.content

  const info: UrlInfo = { 'canonical-url': page.url.href, 'matched-text': text, title, description }
  const image = images
    .flatMap(image => (URL.canParse(image, page.url.href) ? new URL(image, page.url) : []))
    .find(isHttp)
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
  const key = `${thumbnailWidth} ${image}`
  // A picture's first download is awaited. While a failed one is revalidated, the preview may be served without it
  if (thumbnails.isStale(key)) onPartial?.({ ...info })
  try {
    info.jpegThumbnail = await thumbnails.get(key, async () => {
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
  const file = await withTimeout(PICTURE_TIME_LIMIT_MS, signal => {
    let lastByteAt = 0
    async function* watched(body: Readable) {
      for await (const piece of body) {
        lastByteAt = performance.now()
        yield piece
      }
    }
    const read = async (body: Readable, { 'content-length': length }: IncomingHttpHeaders) => {
      if (Number(length) >= PICTURE_LIMIT) return undefined
      const bytes = await readUpTo(watched(body), PICTURE_LIMIT).catch(error => {
        if (!signal.aborted || performance.now() - lastByteAt >= STALLED_MS) throw error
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

const isHttp = ({ protocol }: URL) => protocol === 'https:' || protocol === 'http:'
