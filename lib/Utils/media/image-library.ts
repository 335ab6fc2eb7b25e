import { StatusError } from '../../Types/status-error'
import { loadOptionalModule } from './optional-module'
import { type ImageSize, isSideways, type PictureHeader, readPictureHeader } from './picture-header'

/** The image scaling backend. Both methods return a low-quality JPEG, with transparency flattened to white. */
export interface ImageLibrary {
  /** Scales a picture to that width. `original` is its size after EXIF orientation. */
  scale(image: Uint8Array, width: number): Promise<{ buffer: Buffer; original: ImageSize }>
  /** Crops and scales a picture to exactly that size. */
  fill(image: Uint8Array, size: ImageSize): Promise<Buffer>
}

const QUALITY = 50

let library: Promise<ImageLibrary> | undefined

/** sharp where it is installed, otherwise Jimp, which needs no native code. */
export function getImageProcessingLibrary(): Promise<ImageLibrary> {
  library ??= withSharp()
    .catch(withJimp)
    .catch(() => {
      throw new StatusError('No image processing library available')
    })
  return library
}

/** The part of sharp that is used here. */
interface Sharp {
  metadata(): Promise<ImageSize & { orientation?: number }>
  /** Applies the EXIF orientation. */
  rotate(): Sharp
  flatten(options: { background: string }): Sharp
  resize(width: number, height?: number): Sharp
  jpeg(options: { quality: number }): Sharp
  toBuffer(): Promise<Buffer>
}

async function withSharp(): Promise<ImageLibrary> {
  const sharp: (image: Uint8Array) => Sharp = (await loadOptionalModule('sharp')).default
  const resize = (image: Uint8Array, width: number, height?: number) =>
    sharp(image).rotate().flatten({ background: 'white' }).resize(width, height).jpeg({ quality: QUALITY }).toBuffer()
  return {
    async scale(image, width) {
      const { width: across, height: down, orientation } = await sharp(image).metadata()
      const original = isSideways(orientation) ? { width: down, height: across } : { width: across, height: down }
      return { buffer: await resize(image, width), original }
    },
    fill: (image, { width, height }) => resize(image, width, height),
  }
}

async function withJimp(): Promise<ImageLibrary> {
  const { scaleInWorker } = await import('./scale-in-worker')
  return {
    async scale(image, width) {
      const { format, size: original } = requireDecodable(image)
      const size = { width, height: Math.round((width * original.height) / original.width) || 1 }
      requireFewPixels(size)
      return { buffer: await scaleInWorker({ image, format, size, quality: QUALITY }), original }
    },
    fill: async (image, size) =>
      scaleInWorker({ image, format: requireDecodable(image).format, size, cropToSquare: true, quality: QUALITY }),
  }
}

function requireDecodable(image: Uint8Array): PictureHeader {
  const header = readPictureHeader(image)
  if (!header || header.format === 'webp') throw new Error("The picture's format can't be decoded")
  requireFewPixels(header.size)
  return header
}

/** Without sharp a picture is decoded whole into memory, and a phone has no room for more. */
const MAX_PIXELS = 4096 * 4096

function requireFewPixels({ width, height }: ImageSize): void {
  if (width * height > MAX_PIXELS) throw new Error(`The picture has too many pixels (${width} x ${height})`)
}
