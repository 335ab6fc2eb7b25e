import type { Logger } from '../Types/logger'
import type { MediaRequestOptions, MediaUploadFunction, UrlInfo } from '../Types/message-content'
import { pictureSize } from './picture-size'
import { prepareWAMessageMedia } from './prepare-media-message'
import { fetchPublic } from './public-web'
import { extractImageThumb } from './thumbnails'
import { readPage } from './web-page'

const THUMBNAIL_WIDTH_PX = 192
/** For the page, its redirects and its picture together. */
const TIME_LIMIT_MS = 3000
/** What tells of a page stands near its beginning. */
const PAGE_LIMIT = 1024 * 1024
const PICTURE_LIMIT = 5 * 1024 * 1024
const PIXEL_LIMIT = 8_000_000

/** Gives the preview of a web page, or nothing when the page has no title. */
export async function getUrlInfo(
  text: string,
  {
    thumbnailWidth = THUMBNAIL_WIDTH_PX,
    fetchOpts: { timeout = TIME_LIMIT_MS, headers } = {},
    logger,
    uploadImage,
  }: {
    thumbnailWidth?: number
    fetchOpts?: MediaRequestOptions & { timeout?: number }
    logger?: Logger
    /** Sends the page's picture as an upload of its own, instead of a small one within the message. */
    uploadImage?: MediaUploadFunction
  } = {},
): Promise<UrlInfo | undefined> {
  const address = new URL(/^https?:\/\//.test(text) ? text : `https://${text}`)
  const request = { headers, signal: AbortSignal.timeout(timeout) }

  const page = await fetchPublic(address, { ...request, limit: PAGE_LIMIT, mayFollow: isSameSite })
  if (!page || !/html/i.test(page.contentType)) return undefined
  const { title, description, images } = readPage(page.bytes, page.contentType)
  if (!title) return undefined

  const info: UrlInfo = { 'canonical-url': page.url.href, 'matched-text': text, title, description }
  const [image] = images
  if (!image || !URL.canParse(image, page.url.href)) return info
  const imageUrl = new URL(image, page.url)
  info.originalThumbnailUrl = imageUrl.href

  try {
    const file = await fetchPublic(imageUrl, { ...request, limit: PICTURE_LIMIT })
    const size = file && pictureSize(file.bytes)
    if (!size || size.width * size.height > PIXEL_LIMIT)
      throw new Error('The picture is of an unknown or excessive size')
    if (uploadImage) {
      // Its bytes are handed over, not its address: that would be taken for a file of this device just as well
      const options = { upload: uploadImage, mediaTypeOverride: 'thumbnail-link', logger } as const
      const { imageMessage } = await prepareWAMessageMedia({ image: file.bytes }, options)
      info.highQualityThumbnail = imageMessage ?? undefined
      info.jpegThumbnail = imageMessage?.jpegThumbnail ?? undefined
    } else {
      info.jpegThumbnail = (await extractImageThumb(file.bytes, thumbnailWidth)).buffer
    }
  } catch (error) {
    logger?.debug({ err: (error as Error).stack, url: text }, 'error in generating thumbnail')
  }
  return info
}

/** A page may pass its visitors on between its name with and without "www.", and no further. */
const isSameSite = (from: URL, to: URL) => bareHost(from) === bareHost(to)
const bareHost = ({ hostname }: URL) => hostname.replace(/^www\./, '')
