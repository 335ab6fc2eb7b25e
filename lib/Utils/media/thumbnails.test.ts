/*
 * Draws small pictures in memory, passes them through the thumbnail and profile picture functions,
 * and decodes the resulting JPEGs with Jimp to check their size and a few pixels. Since JPEG is
 * lossy, colours are mostly compared with a tolerance. Headers and data that Jimp would not write
 * itself come from the helpers in `test-pictures`, which edit or assemble the bytes directly.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { Jimp } from './jimp'
import { interlacedPng, withClaimedSize, withOrientation } from './test-pictures'
import { extractImageThumb, generateProfilePicture, generateThumbnail } from './thumbnails'

const RED = 0xff0000ff
const BLUE = 0x0000ffff
/** A blue picture with a red square at its left. */
async function picture(width: number, height: number) {
  const image = new Jimp({ width, height, color: BLUE })
  // The square's side is the picture's height, so at 200 x 100 the columns 0 to 99 are red and the
  // rest blue.
  image.composite(new Jimp({ width: height, height, color: RED }), 0, 0)
  return image.getBuffer('image/png')
}

it('scales a picture to the width that was asked for', async () => {
  const image = await picture(640, 480)
  const { thumbnail, originalImageDimensions } = await generateThumbnail(image, 'image')
  const small = await Jimp.read(Buffer.from(thumbnail!, 'base64'))
  expect([small.mime, small.width, small.height]).toEqual(['image/jpeg', 32, 24])
  expect(originalImageDimensions).toEqual({ width: 640, height: 480 })
  expect((await Jimp.read((await extractImageThumb(image, 192)).buffer)).width).toBe(192)
})

it('averages all pixels when it scales a picture down', async () => {
  const stripes = new Jimp({ width: 64, height: 64, color: 0xffffffff })
  // Every even column turns black. At half the width each pixel covers one black and one white
  // column, so averaging gives about 128, where picking single pixels would give 0 or 255.
  for (let x = 0; x < 64; x += 2) stripes.composite(new Jimp({ width: 1, height: 64, color: 0x000000ff }), x, 0)
  const small = await Jimp.read((await extractImageThumb(await stripes.getBuffer('image/png'))).buffer)
  expect(Math.abs((small.getPixelColor(9, 9) >>> 24) - 128)).toBeLessThan(8)
})

it('crops a wide profile picture to the square at its left edge', async () => {
  const { img } = await generateProfilePicture(await picture(200, 100))
  const image = await Jimp.read(img)
  expect([image.width, image.height]).toEqual([640, 640])
  // The top byte is red, and `>>>` keeps it positive. Blue has none, so a crop that reached past
  // the left square would fail here.
  expect(image.getPixelColor(630, 630) >>> 24).toBeGreaterThan(240)
  expect((await Jimp.read((await generateProfilePicture(img, { width: 300 })).img)).bitmap).toMatchObject({
    width: 300,
    height: 640,
  })
})

it('shows a photo as the camera was held', async () => {
  const photo = await (await Jimp.read(await picture(128, 64))).getBuffer('image/jpeg')
  // A quarter turn clockwise: what is stored at the left is shown at the top
  const { buffer, original } = await extractImageThumb(withOrientation(photo, 6))
  const small = await Jimp.read(buffer)
  expect([original, small.width, small.height]).toEqual([{ width: 64, height: 128 }, 32, 64])
  // The 64 x 128 upright photo is red in its top half. At 32 x 64, row 4 is therefore red and row
  // 60 blue.
  expect([4, 60].map(y => small.getPixelColor(16, y) >>> 24 > 128)).toEqual([true, false])
})

it.each(['image/png', 'image/gif'] as const)('gives a transparent %s a white ground', async type => {
  const image = await new Jimp({ width: 64, height: 64 }).getBuffer(type)
  for (const jpeg of [(await extractImageThumb(image)).buffer, (await generateProfilePicture(image)).img]) {
    expect((await Jimp.read(jpeg)).getPixelColor(9, 9)).toBe(0xffffffff)
  }
})

const plain = (type: 'image/png' | 'image/jpeg') => new Jimp({ width: 64, height: 64 }).getBuffer(type)

it('rejects a broken or oversized picture, and scales the next one', async () => {
  const jpeg = await plain('image/jpeg')
  await expect(extractImageThumb(jpeg.subarray(0, 200))).rejects.toThrow()
  // 4097 x 4096 is 16,781,312 pixels, while the 16,036,032 of 4624 x 3468 are accepted below.
  await expect(extractImageThumb(withClaimedSize(jpeg, 4097, 4096))).rejects.toThrow('too many pixels')
  // Small itself, but not at a width of 192
  await expect(extractImageThumb(withClaimedSize(jpeg, 1, 4000), 192)).rejects.toThrow('too many pixels')
  // The first reading is the baseline, which puts the limit at 536,870,912. The second, at the
  // first check, exceeds it. Later calls get the real value.
  const rss = vi.spyOn(process.memoryUsage, 'rss').mockReturnValueOnce(0).mockReturnValueOnce(1e9)
  onTestFinished(() => rss.mockRestore())
  await expect(extractImageThumb(jpeg)).rejects.toThrow('too much memory')
  expect((await extractImageThumb(jpeg)).original).toEqual({ width: 64, height: 64 })
})

it('inflates an interlaced PNG no further than its header allows', async () => {
  // 100 pixels of 8 bytes, plus a filter byte for each of the 20 rows in the seven passes, make
  // 820.
  expect((await extractImageThumb(interlacedPng(820))).original).toEqual({ width: 10, height: 10 })
  await expect(extractImageThumb(interlacedPng(1_000_000))).rejects.toThrow(/larger than \d{3} bytes/)
})

it.each([
  ['a photo of the largest size that many phones take', withClaimedSize(await plain('image/jpeg'), 4624, 3468)],
  [
    'a PNG with trailing data, as after overwriting a larger file',
    Buffer.concat([await plain('image/png'), Buffer.alloc(99, 7)]),
  ],
])('scales %s', async (_, image) => {
  expect((await extractImageThumb(image)).buffer.length).toBeGreaterThan(0)
})

it('does without the picture of a video that cannot be read', async () => {
  // A missing ffmpeg gives the same empty result, so this passes without it.
  expect(await generateThumbnail('/no/such/video.mp4', 'video')).toEqual({})
})
