import { expect, it } from 'vitest'
import { Jimp } from './jimp'
import { extractImageThumb, generateProfilePicture, generateThumbnail } from './thumbnails'

const RED = 0xff0000ff
const BLUE = 0x0000ffff
/** Red in the middle square of its left, blue elsewhere. */
async function picture(width: number, height: number) {
  const image = new Jimp({ width, height, color: BLUE })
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

it('fills a profile picture with the square at the left', async () => {
  const { img } = await generateProfilePicture(await picture(200, 100))
  const image = await Jimp.read(img)
  expect([image.width, image.height]).toEqual([640, 640])
  expect(image.getPixelColor(630, 630) >>> 24).toBeGreaterThan(240)
  expect((await Jimp.read((await generateProfilePicture(img, { width: 300 })).img)).bitmap).toMatchObject({
    width: 300,
    height: 640,
  })
})

it('does without the picture of a video that cannot be read', async () => {
  expect(await generateThumbnail('/no/such/video.mp4', 'video')).toEqual({})
})
