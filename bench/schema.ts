/*
 * Pits the schema's codec against generated static code, in two respects. Loading is measured in
 * fresh processes, as the time and heap that a first message takes. Encoding and decoding are
 * timed in this process, where both sides get the same records and the same bytes. All values are
 * ratios to the static code, so below 1 means that our codec is cheaper.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { serialize } from 'node:v8'
import { build } from 'esbuild'
import { proto } from '../ZIZidur'
import { generateModule, loadGeneratedModule } from '../ZIZidur/test-static-codec'
import { type Measurement, timeRatio } from './measure'

/** Our codec against static code generated from the same schema. */
export default async function measureSchema(): Promise<Measurement[]> {
  return [...(await measureLoading()), ...(await measureCoding())]
}

/**
 * The fill text repeats up to the length: 32 bytes hold it three times, followed by "so".
 */
const bytes = (length: number) => Buffer.alloc(length, 'some bytes')

const image = {
  imageMessage: {
    url: 'https://media.example/v/t62.7118-24/31415926_535897932_n.enc?ccb=11-4&oh=01_Q5AaIE&oe=66F0A1B2',
    mimetype: 'image/jpeg',
    caption: 'Einladung zum Sommerfest: bringt Kuchen mit 🎂',
    fileSha256: bytes(32),
    fileLength: 123456,
    height: 1200,
    width: 1600,
    mediaKey: bytes(32),
    fileEncSha256: bytes(32),
    directPath: '/v/t62.7118-24/31415926_535897932_n.enc?ccb=11-4&oh=01_Q5AaIE&oe=66F0A1B2',
    mediaKeyTimestamp: 1700000000,
    jpegThumbnail: bytes(2000),
  },
}

/**
 * Used for the loading test only; the coding tests take `image` without the secret.
 */
const invitation = { ...image, messageContextInfo: { messageSecret: bytes(32) } }

/**
 * Every fifth message is an image, so the 50 of a chat are 10 images and 40 texts. The padding
 * gives each id 20 characters: index 7 becomes "3EB0" and 0000000000000007.
 */
const storedMessage = (jid: string, index: number): proto.WebMessageInfo => ({
  key: { remoteJid: jid, fromMe: index % 2 === 0, id: `3EB0${String(index).padStart(16, '0')}` },
  messageTimestamp: 1700000000 + index,
  status: proto.WebMessageInfo.Status.READ,
  message:
    index % 5 === 0
      ? image
      : {
          extendedTextMessage: { text: `Message number ${index} of this chat`, contextInfo: { expiration: 86400 } },
          messageContextInfo: { messageSecret: bytes(32) },
        },
})

/**
 * 20 chats of 50 messages make the 1,000 that the measurement's name promises. The 200 images
 * among them bring 400 kB of thumbnails.
 */
const history: proto.HistorySync = {
  syncType: proto.HistorySync.HistorySyncType.RECENT,
  chunkOrder: 1,
  conversations: Array.from({ length: 20 }, (_, chat) => {
    const id = `49170123450${chat}@s.whatsapp.net`
    return { id, messages: Array.from({ length: 50 }, (_, index) => ({ message: storedMessage(id, index) })) }
  }),
}

async function measureCoding(): Promise<Measurement[]> {
  const generated = await loadGeneratedModule()
  const subjects = [
    [
      'text message',
      proto.Message,
      generated.Message,
      { conversation: 'Are you coming on Saturday? We start at eight.' },
    ],
    ['image message', proto.Message, generated.Message, image],
    ['1,000 messages of history', proto.HistorySync, generated.HistorySync, history],
  ] as const
  const measurements: Measurement[] = []
  for (const [name, ours, theirs, record] of subjects) {
    // Both decoders read these bytes, so they have equal work. Encoding once here also gets our
    // codec's compiling on first use out of the way before encoding is timed.
    const encoded = ours.encode(record).finish()
    const encode = await timeRatio(
      () => ours.encode(record).finish(),
      () => theirs.encode(record).finish(),
    )
    const decode = await timeRatio(
      () => ours.decode(encoded),
      () => theirs.decode(encoded),
    )
    measurements.push({ name: `encode ${name}`, value: encode, limit: 1.5 })
    measurements.push({ name: `decode ${name}`, value: decode, limit: 1.5 })
  }
  return measurements
}

/**
 * Both load in fresh processes that have already loaded protobufjs. The timing includes creating, encoding and decoding
 * a first message, since our codec compiles each type on first use.
 */
async function measureLoading(): Promise<Measurement[]> {
  // The bundle leaves protobufjs external, and Node looks for it from the bundle's own folder
  // upwards, so a folder in the system's temporary directory would not do. `generated` must exist
  // already, as `mkdtempSync` creates no parents.
  const folder = mkdtempSync(fileURLToPath(new URL('../ZIZidur/generated/load-', import.meta.url)))
  try {
    const bundle = join(folder, 'codec.cjs')
    await build({
      entryPoints: [fileURLToPath(new URL('../ZIZidur/index.ts', import.meta.url))],
      outfile: bundle,
      bundle: true,
      platform: 'node',
      format: 'cjs',
      external: ['protobufjs'],
    })
    const ours = load(bundle)
    const theirs = load(await generateModule())
    // For example, 5 ms against 25 ms gives 0.2, within the limit of 0.25.
    return [
      { name: 'time to the first message', value: ours.time / theirs.time, limit: 0.25 },
      { name: 'heap after the first message', value: ours.heap / theirs.heap, limit: 0.25 },
    ]
  } finally {
    rmSync(folder, { recursive: true })
  }
}

function load(path: string): { time: number; heap: number } {
  // The record travels as hex of V8's serialization, which keeps its byte fields binary and needs
  // no escaping inside the quotes. Building it comes before the first heap reading and the clock,
  // so it counts in neither. Garbage is collected before both readings, leaving the difference to
  // what stays in use. A changed caption makes the process fail, and `execFileSync` then throws.
  const script = `
    require('protobufjs/minimal')
    const invitation = require('node:v8').deserialize(Buffer.from('${serialize(invitation).toString('hex')}', 'hex'))
    gc()
    const heap = process.memoryUsage().heapUsed
    const start = performance.now()
    const { Message } = require(${JSON.stringify(path)}).proto
    const decoded = Message.decode(Message.encode(Message.fromObject(invitation)).finish())
    const time = performance.now() - start
    if (decoded.imageMessage.caption !== invitation.imageMessage.caption) throw new Error('the message has changed')
    gc()
    console.log(JSON.stringify({ time, heap: process.memoryUsage().heapUsed - heap }))`
  // Each run is a new process, since a second load in the same one would find the module cached
  // and its types compiled.
  const runs = Array.from({ length: 7 }, () =>
    JSON.parse(execFileSync(process.execPath, ['--expose-gc', '-e', script], { encoding: 'utf8' })),
  )
  // The lowest time and the lowest heap may come from different runs.
  return { time: Math.min(...runs.map(run => run.time)), heap: Math.min(...runs.map(run => run.heap)) }
}
