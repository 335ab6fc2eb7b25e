import { StatusError } from '../../Types/status-error'
import { loadOptionalModule } from './optional-module'

export interface ImageSize {
  width: number
  height: number
}

/** What pictures are scaled with. Both give a JPEG, small rather than fine. */
export interface ImageLibrary {
  /** Scales a picture to that width, and tells its own size as it is shown. */
  scale(image: Uint8Array, width: number): Promise<{ buffer: Buffer; original: ImageSize }>
  /** Cuts and scales a picture to exactly that size. */
  fill(image: Uint8Array, size: ImageSize): Promise<Buffer>
}

const QUALITY = 50

let library: Promise<ImageLibrary> | undefined

/** The fast library where the device has it, else the one that needs nothing but JavaScript. */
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
  /** Turns the picture as its camera was held. */
  rotate(): Sharp
  resize(width: number, height?: number): Sharp
  jpeg(options: { quality: number }): Sharp
  toBuffer(): Promise<Buffer>
}

async function withSharp(): Promise<ImageLibrary> {
  const sharp: (image: Uint8Array) => Sharp = (await loadOptionalModule('sharp')).default
  return {
    async scale(image, width) {
      const { width: across, height: down, orientation = 1 } = await sharp(image).metadata()
      const buffer = await sharp(image).rotate().resize(width).jpeg({ quality: QUALITY }).toBuffer()
      const liesOnItsSide = orientation >= 5
      return { buffer, original: liesOnItsSide ? { width: down, height: across } : { width: across, height: down } }
    },
    fill: (image, { width, height }) =>
      sharp(image).rotate().resize(width, height).jpeg({ quality: QUALITY }).toBuffer(),
  }
}

async function withJimp(): Promise<ImageLibrary> {
  const { Jimp, ResizeStrategy } = await import('./jimp')
  const mode = ResizeStrategy.BILINEAR
  const read = (image: Uint8Array) => Jimp.read(Buffer.from(image.buffer, image.byteOffset, image.length))
  return {
    async scale(image, width) {
      const picture = await read(image)
      const original = { width: picture.width, height: picture.height }
      return {
        buffer: await picture.resize({ w: width, mode }).getBuffer('image/jpeg', { quality: QUALITY }),
        original,
      }
    },
    async fill(image, { width, height }) {
      const picture = await read(image)
      const side = Math.min(picture.width, picture.height)
      return picture
        .crop({ x: 0, y: 0, w: side, h: side })
        .resize({ w: width, h: height, mode })
        .getBuffer('image/jpeg', { quality: QUALITY })
    },
  }
}
