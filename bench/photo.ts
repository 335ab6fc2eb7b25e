/*
 * Sends one large JPEG through a runtime process to a guest of a local service, then checks what
 * the guest received and what the sending cost the runtime. Peaks taken before and after the send
 * give the memory growth, and those after it also the stall. The photo is made in this process, so
 * that work does not burden the runtime.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { seededRandom } from '../dev/random'
import { startService } from '../dev/service'
import { Jimp } from '../lib/Utils/media/jimp'
import type { Measurement } from './measure'
import { startWatchedRuntime, takePeaks } from './watch'

const [WIDTH, HEIGHT] = [4000, 3000]

/** The first invitation with a camera photo, through the built runtime, without `sharp`. */
export default async function measurePhoto(): Promise<Measurement[]> {
  const imageBase64 = (await makePhoto()).toString('base64')
  const place = mkdtempSync(join(tmpdir(), 'photo-'))
  const service = await startService()
  const guest = service.addAccount({ phone: '972500000001' })
  const runtime = startWatchedRuntime(place, service.environment)
  try {
    await runtime.event('boot')
    await runtime.pair(service.addAccount({ phone: '972501234567' }))
    // Let the pairing's garbage be collected first, or freeing it would hide some of the photo's memory
    await sleep(10_000)

    await takePeaks(runtime)
    // The baseline is the second of two calls in a row, and so is `after`, which keeps the two
    // comparable.
    const before = await takePeaks(runtime)
    const { ok, error } = await runtime.ask('sendImage', { phone: guest.phone, text: 'Come!', imageBase64 })
    if (!ok) throw new Error(`the photo was not sent: ${error}`)
    await sleep(10_000)
    const { stall } = await takePeaks(runtime)
    const after = await takePeaks(runtime)

    const [reading] = await guest.untilRead(1)
    // Without an image message all three are undefined, and both checks below count as missing.
    const { jpegThumbnail, width, height } = reading?.message.imageMessage ?? {}
    // Keeps the failed checks: an absent or empty thumbnail, or a wrong size. A good thumbnail
    // with a wrong width gives 1, over the limit of 0.
    const missing = [jpegThumbnail?.length, width === WIDTH && height === HEIGHT].filter(arrived => !arrived)
    return [
      { name: 'missing, of thumbnail and size', value: missing.length, limit: 0 },
      { name: 'event loop stall, in ms', value: stall, limit: 100 },
      { name: 'MB more than before, 10 s later', value: after.resident - before.resident, limit: 60 },
    ]
  } finally {
    await runtime.kill()
    await service.stop()
    rmSync(place, { recursive: true, force: true })
  }
}

/** 12 megapixels of gradients, with enough noise to compress to about 4 MB, like a camera's JPEG. */
function makePhoto(): Promise<Buffer> {
  const photo = new Jimp({ width: WIDTH, height: HEIGHT })
  const { data } = photo.bitmap
  const { below } = seededRandom()
  for (let pixel = 0; pixel < WIDTH * HEIGHT; pixel++) {
    const grain = below(24)
    // Red grows with the column and green with the row, each from 0 to just under 200 before the
    // grain. Pixel 8,002,000 is column 2,000 of row 2,000, so it gets red 100 and green 133,
    // written at byte 32,008,000.
    data.set([(pixel % WIDTH) / 20 + grain, pixel / WIDTH / 15 + grain, 100 + grain, 255], 4 * pixel)
  }
  return photo.getBuffer('image/jpeg', { quality: 88 })
}
