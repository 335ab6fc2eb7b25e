// @ts-check
/** The worker thread that scales one picture. It is JavaScript because Node loads it directly, without a compiler. */
import { parentPort, workerData } from 'node:worker_threads'
import { inflateSync } from 'node:zlib'
import decodeJpeg, { init } from '@jsquash/jpeg/decode.js'
import { Jimp } from './jimp.js'

/** @type {import('./scale-in-worker').ScaleJob & { jpegDecoderWasm: Uint8Array }} */
const { image, format, size, cropToSquare, quality, jpegDecoderWasm } = workerData

/** Decodes with WebAssembly: Jimp's own JPEG decoder leaves hundreds of MB behind, even after the thread has ended. */
async function readJpeg() {
  // Silenced: stdout may be the shell's channel, and a damaged file would flood the log
  await init({ wasmBinary: jpegDecoderWasm.slice().buffer, print() {}, printErr() {} })
  // Despite its name, this option applies the EXIF orientation
  const { data, width, height } = await decodeJpeg(image.slice().buffer, { preserveOrientation: true })
  return new Jimp({ data: Buffer.from(data.buffer), width, height })
}

/**
 * Strips trailing data, which some apps leave when they crop, and which the decoder refuses. Throws if an interlaced PNG
 * inflates to more than its header allows: the decoder itself bounds only the others.
 * @param {Buffer} png
 */
function checkedPng(png) {
  const [width, height, isInterlaced] = [png.readUInt32BE(16), png.readUInt32BE(20), png[28]]
  const data = []
  let end = png.length
  for (let chunk = 8; chunk + 8 <= end; chunk += 12 + png.readUInt32BE(chunk)) {
    const next = chunk + 12 + png.readUInt32BE(chunk)
    const type = png.toString('latin1', chunk + 4, chunk + 8)
    if (type === 'IDAT') data.push(png.subarray(chunk + 8, next - 4))
    if (type === 'IEND') end = next
  }
  // At most 8 bytes a pixel, and a filter byte for each of the up to four passes that cross a row
  const maxOutputLength = (8 * width + 4) * height
  // Into one block: thousands of small ones would stay with the allocator after the thread has ended
  if (isInterlaced) inflateSync(Buffer.concat(data), { maxOutputLength, chunkSize: maxOutputLength + 64 })
  return png.subarray(0, end)
}

/** JPEG has no alpha. Flatten onto white before scaling, or hidden colours would bleed into the edges. */
async function readOnWhite() {
  const file = Buffer.from(image.buffer, image.byteOffset, image.length)
  const picture = await Jimp.fromBuffer(format === 'png' ? checkedPng(file) : file)
  const { data } = picture.bitmap
  for (let pixel = 0; pixel < data.length; pixel += 4) {
    const opacity = (data[pixel + 3] ?? 255) / 255
    if (opacity === 1) continue
    for (let at = pixel; at < pixel + 3; at++) data[at] = 255 - (255 - (data[at] ?? 0)) * opacity
    data[pixel + 3] = 255
  }
  return picture
}

async function scale() {
  const picture = await (format === 'jpeg' ? readJpeg() : readOnWhite())
  const side = Math.min(picture.width, picture.height)
  if (cropToSquare) picture.crop({ x: 0, y: 0, w: side, h: side })
  // Without a mode, which would sample a few pixels: lettering would become dots
  picture.resize({ w: size.width, h: size.height })
  return picture.getBuffer('image/jpeg', { quality })
}

scale().then(
  jpeg => parentPort?.postMessage({ jpeg }),
  error => parentPort?.postMessage({ failure: `${error?.message ?? error}` }),
)
