import { crc32, deflateSync } from 'node:zlib'

/** The same JPEG with an EXIF record that holds nothing but its orientation. */
export function withOrientation(jpeg: Buffer, orientation: number, byteOrder: 'II' | 'MM' = 'MM'): Buffer {
  const tiff =
    byteOrder === 'MM'
      ? `4d4d 002a 00000008 0001 0112 0003 00000001 000${orientation}0000 00000000`
      : `4949 2a00 08000000 0100 1201 0300 01000000 0${orientation}000000 00000000`
  const segment = Buffer.from(`ffe1 0022 457869660000 ${tiff}`.replaceAll(' ', ''), 'hex')
  return Buffer.concat([jpeg.subarray(0, 2), segment, jpeg.subarray(2)])
}

/** The same baseline JPEG with another size in its frame header. */
export function withClaimedSize(jpeg: Buffer, width: number, height: number): Buffer {
  const changed = Buffer.from(jpeg)
  const frame = changed.indexOf('ffc0', 0, 'hex')
  changed.writeUInt16BE(height, frame + 5)
  changed.writeUInt16BE(width, frame + 7)
  return changed
}

/** An interlaced PNG of 10 x 10 pixels with 16-bit RGBA, whose data inflates to `length` zeros. 820 are right. */
export function interlacedPng(length: number): Buffer {
  const chunk = (type: string, ...parts: Buffer[]) => {
    const bytes = Buffer.concat([Buffer.alloc(4), Buffer.from(type), ...parts, Buffer.alloc(4)])
    bytes.writeUInt32BE(bytes.length - 12)
    bytes.writeUInt32BE(crc32(bytes.subarray(4, -4)), bytes.length - 4)
    return bytes
  }
  const data = deflateSync(Buffer.alloc(length))
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', Buffer.from('0000000a0000000a1006000001', 'hex')),
    chunk('IDAT', data.subarray(0, 4)),
    chunk('IDAT', data.subarray(4)),
    chunk('IEND'),
  ])
}
