import type { ImageSize } from './image-library'

/**
 * Reads the size of a JPEG or PNG from its head, without opening it: a small file can unfold to more pixels than
 * there is memory for.
 */
export function pictureSize(picture: Uint8Array): ImageSize | undefined {
  const bytes = Buffer.from(picture.buffer, picture.byteOffset, picture.length)
  if (bytes.subarray(0, 8).equals(PNG_HEAD) && bytes.length >= 24) {
    return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) }
  }
  if (bytes[0] !== 0xff || bytes[1] !== 0xd8) return undefined

  // A JPEG is a row of segments, each with its marker and length. The one that begins a frame has the size
  for (let at = 2; at + 9 <= bytes.length && bytes[at] === 0xff; at += 2 + bytes.readUInt16BE(at + 2)) {
    if (FRAMES.has(bytes[at + 1]!)) return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) }
  }
  return undefined
}

const PNG_HEAD = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1')
const FRAMES = new Set([0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf])
