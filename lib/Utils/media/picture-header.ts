export interface ImageSize {
  width: number
  height: number
}

export interface PictureHeader {
  format: 'jpeg' | 'png' | 'gif' | 'webp' | 'bmp'
  /** After EXIF orientation. */
  size: ImageSize
}

/**
 * Reads a picture's format and size without decoding it: a small file can decompress to more pixels than fit in memory.
 * Returns `undefined` for an unknown format or a broken header.
 */
export function readPictureHeader(picture: Uint8Array): PictureHeader | undefined {
  const bytes = Buffer.from(picture.buffer, picture.byteOffset, picture.length)
  const start = bytes.toString('latin1', 0, 16)
  const known = FORMATS.find(({ signature }) => start.startsWith(signature))
  const [width = 0, height = 0] = (known && unlessTruncated(() => known.readSize(bytes))) ?? []
  return known && width > 0 && height > 0 ? { format: known.format, size: { width, height } } : undefined
}

type Size = [width: number, height: number] | undefined

const FORMATS: { format: PictureHeader['format']; signature: string; readSize: (bytes: Buffer) => Size }[] = [
  { format: 'jpeg', signature: '\xff\xd8', readSize: jpegSize },
  { format: 'png', signature: '\x89PNG\r\n\x1a\n\0\0\0\rIHDR', readSize: pngSize },
  { format: 'gif', signature: 'GIF8', readSize: gifSize },
  { format: 'webp', signature: 'RIFF', readSize: webpSize },
  // A negative height says that the rows are stored from the top
  { format: 'bmp', signature: 'BM', readSize: bmp => [bmp.readInt32LE(18), Math.abs(bmp.readInt32LE(22))] },
]

/** A `Buffer` throws when it is read beyond its end. */
function unlessTruncated<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}

const IHDR = 0x49484452

function pngSize(bytes: Buffer): Size {
  // The decoder would use a second IHDR chunk, bypassing any limit that was checked against the first
  for (let chunk = 33; chunk + 8 <= bytes.length; chunk += 12 + bytes.readUInt32BE(chunk)) {
    if (bytes.readUInt32BE(chunk + 4) === IHDR) return undefined
  }
  return [bytes.readUInt32BE(16), bytes.readUInt32BE(20)]
}

const EXTENSION = 0x21
const APPLICATION = 0xff
const FRAME = 0x2c

/** The decoder also needs memory for the first frame, which may be larger than the screen that the header declares. */
function gifSize(bytes: Buffer): Size {
  const flags = bytes.readUInt8(10)
  const paletteLength = flags & 0x80 ? 6 << (flags & 7) : 0
  let at = 13 + paletteLength
  while (bytes[at] === EXTENSION) {
    // The decoder takes any other length for that of a loop count, and would find another frame
    if (bytes[at + 1] === APPLICATION && bytes[at + 2] !== 11) return undefined
    at += 2
    for (let length = bytes[at]; length; length = bytes[at]) at += 1 + length
    at++
  }
  const [width, height] = [bytes.readUInt16LE(6), bytes.readUInt16LE(8)]
  if (bytes[at] !== FRAME || !width || !height) return undefined
  return [Math.max(width, bytes.readUInt16LE(at + 5)), Math.max(height, bytes.readUInt16LE(at + 7))]
}

function webpSize(bytes: Buffer): Size {
  switch (bytes.toString('latin1', 8, 16)) {
    case 'WEBPVP8 ':
      return [bytes.readUInt16LE(26) & 0x3fff, bytes.readUInt16LE(28) & 0x3fff]
    case 'WEBPVP8L':
      return [(bytes.readUInt32LE(21) & 0x3fff) + 1, ((bytes.readUInt32LE(21) >> 14) & 0x3fff) + 1]
    case 'WEBPVP8X':
      return [bytes.readUIntLE(24, 3) + 1, bytes.readUIntLE(27, 3) + 1]
    default:
      return undefined
  }
}

const FILL_BYTE = 0xff
const APP1 = 0xe1
const START_OF_FRAME = new Set([0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf])
/** Stuffing, TEM, the restart markers, and start and end of the image. */
const WITHOUT_LENGTH = new Set([0x00, 0x01, 0xd0, 0xd1, 0xd2, 0xd3, 0xd4, 0xd5, 0xd6, 0xd7, 0xd8, 0xd9])
const MAX_SEGMENTS = 1000

/** A JPEG is a sequence of segments, each with a marker and a length. The start-of-frame segment has the size. */
function jpegSize(bytes: Buffer): Size {
  let orientation: number | undefined
  for (let at = 2, count = 0; bytes[at] === 0xff && count < MAX_SEGMENTS; count++) {
    const marker = bytes.readUInt8(at + 1)
    if (marker === FILL_BYTE) {
      at++
      continue
    }
    // The decoder would go on right behind it, and find another start of frame
    if (WITHOUT_LENGTH.has(marker)) return undefined
    const segment = bytes.subarray(at + 4, at + 2 + bytes.readUInt16BE(at + 2))
    if (START_OF_FRAME.has(marker)) {
      const [height, width] = [segment.readUInt16BE(1), segment.readUInt16BE(3)]
      return isSideways(orientation) ? [height, width] : [width, height]
    }
    if (marker === APP1) orientation ??= unlessTruncated(() => exifOrientation(segment))
    at += 4 + segment.length
  }
  return undefined
}

/** The EXIF orientations that swap width and height. */
export const isSideways = (orientation = 1): boolean => orientation >= 5 && orientation <= 8

const ORIENTATION_TAG = 0x0112

/** EXIF is a TIFF file, in either byte order. Its first directory has a count, and entries of 12 bytes. */
function exifOrientation(segment: Buffer): number | undefined {
  if (segment.toString('latin1', 0, 6) !== 'Exif\0\0') return undefined
  const tiff = new DataView(segment.buffer, segment.byteOffset + 6, segment.length - 6)
  const isLittleEndian = segment.toString('latin1', 6, 8) === 'II'
  const directory = tiff.getUint32(4, isLittleEndian)
  for (let index = 0; index < tiff.getUint16(directory, isLittleEndian); index++) {
    const entry = directory + 2 + 12 * index
    if (tiff.getUint16(entry, isLittleEndian) === ORIENTATION_TAG) return tiff.getUint16(entry + 8, isLittleEndian)
  }
  return undefined
}
