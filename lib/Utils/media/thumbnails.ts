import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import type { Readable } from 'node:stream'
import { promisify } from 'node:util'
import type { MediaType } from '../../Defaults/media'
import type { Logger } from '../../Types/logger'
import type { WAMediaUpload } from '../../Types/message-content'
import { getImageProcessingLibrary } from './image-library'
import { getStream, toBuffer } from './media-source'
import type { ImageSize } from './picture-header'
import { removeFiles, temporaryPath } from './temporary-files'

const THUMBNAIL_WIDTH = 32
const PROFILE_PICTURE_SIDE = 640

/** Reads bytes, a file path or a stream into memory. */
export async function readAll(source: Uint8Array | string | Readable): Promise<Uint8Array> {
  if (source instanceof Uint8Array) return source
  return typeof source === 'string' ? readFile(source) : toBuffer(source)
}

/** A JPEG thumbnail of a picture, and the size of the original. */
export async function extractImageThumb(image: Uint8Array | string | Readable, width = THUMBNAIL_WIDTH) {
  const library = await getImageProcessingLibrary()
  return library.scale(await readAll(image), width)
}

export interface Thumbnail {
  /** Base64. */
  thumbnail?: string
  originalImageDimensions?: ImageSize
}

/** The inline thumbnail of an image or a video. For a video whose frame can't be extracted the result is empty. */
export async function generateThumbnail(
  file: Uint8Array | string,
  mediaType: MediaType,
  { logger }: { logger?: Logger } = {},
): Promise<Thumbnail> {
  if (mediaType === 'image') {
    const { buffer, original } = await extractImageThumb(file)
    return {
      thumbnail: buffer.toString('base64'),
      ...(original.width && original.height && { originalImageDimensions: original }),
    }
  }
  if (mediaType !== 'video' || typeof file !== 'string') return {}

  const picturePath = `${temporaryPath()}.jpg`
  try {
    await extractVideoThumb(file, picturePath, '00:00:00', { width: THUMBNAIL_WIDTH })
    return { thumbnail: await readFile(picturePath, 'base64') }
  } catch (error) {
    logger?.debug(`could not generate video thumb: ${error}`)
    return {}
  } finally {
    await removeFiles([picturePath]).catch(() => {})
  }
}

const VIDEO_LIMIT_MS = 30_000

/** Writes the frame at `time` to a file. Needs ffmpeg, which may not be installed. */
export async function extractVideoThumb(
  videoPath: string,
  picturePath: string,
  time: string,
  { width }: { width: number },
): Promise<void> {
  const frame = ['-vf', `scale=${width}:-1`, '-vframes', '1', '-f', 'image2']
  await promisify(execFile)('ffmpeg', ['-ss', time, '-i', videoPath, '-y', ...frame, picturePath], {
    timeout: VIDEO_LIMIT_MS,
  })
}

/** The JPEG for the profile picture of a user, group or newsletter. */
export async function generateProfilePicture(
  media: WAMediaUpload,
  { width = PROFILE_PICTURE_SIDE, height = PROFILE_PICTURE_SIDE }: Partial<ImageSize> = {},
): Promise<{ img: Buffer }> {
  const library = await getImageProcessingLibrary()
  const image = media instanceof Uint8Array ? media : await toBuffer((await getStream(media)).stream)
  return { img: await library.fill(image, { width, height }) }
}
