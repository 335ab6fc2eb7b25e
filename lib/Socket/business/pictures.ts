import { SERVICE_DOMAIN } from '../../Defaults/settings'
import type { ProductInput } from '../../Types/business'
import type { Logger } from '../../Types/logger'
import type { MediaUploadFunction, MediaUploadResult, WAMediaUpload } from '../../Types/message-content'
import { toBase64 } from '../../Utils/common/base64'
import { inBatches } from '../../Utils/common/waiting'
import { getUrlFromDirectPath } from '../../Utils/media/media-download'
import { getRawMediaUploadData } from '../../Utils/media/media-encryption'
import { removeFiles } from '../../Utils/media/temporary-files'

const UPLOAD_TIMEOUT_MS = 30_000

/** Returns a copy of the product with all its images on the service's hosts. */
export async function uploadingNecessaryImagesOfProduct<Product extends ProductInput>(
  product: Product,
  upload: MediaUploadFunction,
  timeoutMs = UPLOAD_TIMEOUT_MS,
  logger?: Logger,
): Promise<Product> {
  if (!product.images) return { ...product }
  return { ...product, images: await uploadingNecessaryImages(product.images, upload, timeoutMs, logger) }
}

/**
 * Uploads the images that are not on the service's hosts yet, and returns all URLs in order. Rejects only after the
 * other uploads have settled, so that no temporary file outlives the call.
 */
export function uploadingNecessaryImages(
  images: WAMediaUpload[],
  upload: MediaUploadFunction,
  timeoutMs = UPLOAD_TIMEOUT_MS,
  logger?: Logger,
): Promise<{ url: string }[]> {
  return inBatches(images, async image => {
    if ('url' in image && isOnService(`${image.url}`)) return { url: `${image.url}` }
    const { directPath = '' } = await uploadPicture(image, 'product-catalog-image', { upload, timeoutMs, logger })
    return { url: getUrlFromDirectPath(directPath) }
  })
}

function isOnService(url: string): boolean {
  if (!URL.canParse(url)) return false
  const { protocol, hostname } = new URL(url)
  return protocol === 'https:' && hostname.endsWith(`.${SERVICE_DOMAIN}`)
}

/** Business pictures are public, so they are uploaded unencrypted, via a temporary file. */
export async function uploadPicture(
  picture: WAMediaUpload,
  mediaType: 'product-catalog-image' | 'biz-cover-photo',
  { upload, timeoutMs, logger }: { upload: MediaUploadFunction; timeoutMs?: number; logger?: Logger },
): Promise<MediaUploadResult> {
  const filePrefix = mediaType === 'product-catalog-image' ? 'img' : mediaType
  const { filePath, fileSha256 } = await getRawMediaUploadData(picture, filePrefix, logger)
  try {
    const fileEncSha256B64 = toBase64(fileSha256)
    return await upload(filePath, { mediaType, fileEncSha256B64, timeoutMs })
  } finally {
    await removeFiles([filePath]).catch(err => logger?.warn({ err }, 'Error deleting temp file'))
  }
}
