/*
 * Checks `readPictureHeader` on small pictures of each format, some encoded by Jimp and some
 * patched by hand. Every sample must give its exact size when complete, and that size or none when
 * cut short. Files that a decoder would read differently must give nothing.
 */
import { expect, it } from 'vitest'
import { Jimp } from './jimp'
import { readPictureHeader } from './picture-header'
import { withOrientation } from './test-pictures'

/**
 * 301 needs two bytes and differs from 5, so a wrong byte order, a lost high byte or swapped sides
 * all show.
 */
const picture = new Jimp({ width: 301, height: 5 })
const jpeg = await picture.getBuffer('image/jpeg')
const png = await picture.getBuffer('image/png')
const gif = await picture.getBuffer('image/gif')
/**
 * 13 bytes of header and screen fields, then the smallest palette: `6 << 0` = 6 bytes.
 */
const GIF_HEADER_LENGTH = 19
const insert = (file: Buffer, at: number, block: string) =>
  Buffer.concat([file.subarray(0, at), Buffer.from(block, 'hex'), file.subarray(at)])
const withScreenSize = (gif: Buffer, side: number) =>
  Buffer.concat([gif.subarray(0, 6), Buffer.of(side, 0, side, 0), gif.subarray(10)])
const webp = (header: string) => Buffer.from(header, 'base64')
const WIDE = { width: 301, height: 5 }
const TALL = { width: 5, height: 301 }

// The GIF comment contains 0x2c, the frame marker, so a search for that byte would stop inside it;
// only walking the block lengths finds the real frame. The broken EXIF has a directory offset far
// beyond its segment, which must cost the orientation but not the size.
it.each([
  ['jpeg', 'plain', jpeg, WIDE],
  ['jpeg', 'upside down', withOrientation(jpeg, 3), WIDE],
  ['jpeg', 'on its side', withOrientation(jpeg, 6), TALL],
  ['jpeg', 'on its side, little-endian', withOrientation(jpeg, 8, 'II'), TALL],
  ['jpeg', 'with a fill byte', Buffer.concat([Buffer.of(0xff, 0xd8, 0xff), jpeg.subarray(2)]), WIDE],
  ['jpeg', 'with broken EXIF', withOrientation(jpeg, 6).fill(0x7f, 16, 20), WIDE],
  ['png', 'plain', png, WIDE],
  ['gif', 'plain', gif, WIDE],
  ['gif', 'with a comment', insert(gif, GIF_HEADER_LENGTH, '21fe022c2c012c00'), WIDE],
  ['gif', 'with a frame larger than its screen', withScreenSize(gif, 1), WIDE],
  ['bmp', 'plain', await picture.getBuffer('image/bmp'), WIDE],
  ['webp', 'lossy', webp('UklGRlYAAABXRUJQVlA4IEoAAAAwBACdASotAQUA'), WIDE],
  ['webp', 'lossless', webp('UklGRhwAAABXRUJQVlA4TA8AAAAvLAEBAAcQ/Y/+'), WIDE],
  ['webp', 'extended', webp('UklGRnoAAABXRUJQVlA4WAoAAAAQAAAALAEABAAA'), WIDE],
])('reads the size of a %s, %s, and never a wrong one from a truncated file', (format, _, bytes, size) => {
  expect(readPictureHeader(bytes)).toEqual({ format, size })
  // No size is fine for a truncated file, so it falls back to the expected one; only a wrong size
  // fails.
  for (let length = 0; length < 300; length++) {
    expect(readPictureHeader(bytes.subarray(0, length))?.size ?? size).toEqual(size)
  }
})

// Each insertion has a plausible length, so a reader without the special checks would step over it
// and report the size that follows.
it.each([
  ['PNG that has two headers', Buffer.concat([png.subarray(0, 33), png.subarray(8)])],
  ['JPEG with a restart marker before its frame', insert(jpeg, 2, 'ffd000040000')],
  ['JPEG with a stuffed byte before its frame', insert(jpeg, 2, 'ff0000040000')],
  ['GIF with an application block of another length', insert(gif, GIF_HEADER_LENGTH, '21ff044142434400')],
])('reads no size from a %s, which the decoder would read differently', (_, bytes) => {
  expect(readPictureHeader(bytes)).toBeUndefined()
})
