/*
 * Runs `prepareWAMessageMedia` from the caller's content to the finished message, with real
 * encryption, thumbnails and downloads against a local service. The `upload` mock stores each file
 * in that service, and `open` fetches it back and decrypts it, so equal bytes prove that path and
 * key belong together. Further tests cover what messages share (uploads, cache entries,
 * thumbnails) and what has to be cleaned up after a failure. The mock is common to all tests, so
 * those that count its calls clear it first.
 */
import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PassThrough, Readable } from 'node:stream'
import { setTimeout } from 'node:timers/promises'
import type { Worker } from 'node:worker_threads'
import { afterAll, afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startService } from '../../../dev/service'
import { longToNumber } from '../../../ZIZidur'
import type {
  AnyMessageContent,
  DownloadableMedia,
  MediaGenerationOptions,
  MediaUploadFunction,
} from '../../Types/message-content'
import { makeTimedCache } from '../common/timed-cache'
import { getImageProcessingLibrary } from './image-library'
import { Jimp } from './jimp'
import { downloadContentFromMessage } from './media-download'
import { toBuffer } from './media-source'
import { prepareWAMessageMedia } from './prepare-media-message'
import { withClaimedSize } from './test-pictures'
import { makeUplink } from './uplink'

/**
 * Started while the module loads, not in `beforeAll`, because `host` below is read from it at
 * once.
 */
const service = await startService()
afterAll(() => service.stop())

let folder: string
beforeEach(() => {
  // Created before the variables are stubbed, so it lies in the real temporary directory. From
  // then on `tmpdir()` returns this folder, and a temporary file left behind shows up in
  // `readdirSync(folder)`.
  folder = mkdtempSync(join(tmpdir(), 'preparation-'))
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, folder)
})
// The variables must be restored before the next test: its `mkdtempSync` would otherwise look for
// a parent folder that has just been deleted.
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

const host = service.media.hosts[0]!.hostname
/**
 * Reads the file at once, since it is deleted after the upload. The number of stored files makes
 * the path unique: with three files stored, the next is `/v/3`.
 */
const upload = vi.fn<MediaUploadFunction>(async (path, { fileEncSha256B64 }) => {
  const file = await readFile(path)
  expect(createHash('sha256').update(file).digest('base64')).toBe(fileEncSha256B64)
  const directPath = `/v/${service.files.size}`
  service.files.set(directPath, file)
  return { directPath, mediaUrl: `https://${host}${directPath}` }
})
/** An upload function that lets messages take turns, as a socket's does. */
const uploadInTurn = (uplink: Pick<ReturnType<typeof makeUplink>, 'run'> = makeUplink()) =>
  vi.fn<MediaUploadFunction>((path, { inTurn = send => send(), ...file }) =>
    uplink.run(1, () => inTurn(() => upload(path, file))),
  )
/** Options for messages that share the upload of these bytes. */
const sharing = (bytes: Uint8Array, uplink?: Parameters<typeof uploadInTurn>[0]) => ({
  upload: uploadInTurn(uplink),
  mediaCache: makeTimedCache({ seconds: 60 }),
  fileSha256B64: createHash('sha256').update(bytes).digest('base64'),
})
const open = async (file: DownloadableMedia | null | undefined) =>
  toBuffer(await downloadContentFromMessage(file!, 'image'))

/**
 * Another colour gives other bytes. Thumbnails are shared between messages with the same bytes, so
 * tests that count or disturb the scaling use a colour of their own.
 */
const makePicture = (color: number) => new Jimp({ width: 640, height: 480, color }).getBuffer('image/jpeg')

it.each(['bytes', 'path'])('sends a picture that is given as %s', async form => {
  const picture = await makePicture(0x336699ff)
  const path = join(folder, 'picture.jpg')
  writeFileSync(path, picture)
  const image = form === 'bytes' ? picture : { url: path }
  const { imageMessage } = await prepareWAMessageMedia({ image, caption: 'Come!', mentions: ['1@lid'] }, { upload })

  expect(await open(imageMessage)).toEqual(picture)
  expect(imageMessage).toMatchObject({ caption: 'Come!', mimetype: 'image/jpeg', width: 640, height: 480 })
  expect(longToNumber(imageMessage!.fileLength!)).toBe(picture.length)
  // The thumbnail keeps the proportions: 640 / 20 = 32 and 480 / 20 = 24.
  const thumbnail = await Jimp.read(Buffer.from(imageMessage!.jpegThumbnail!))
  expect([thumbnail.width, thumbnail.height]).toEqual([32, 24])
  // The caller's own file must survive, and no temporary file may remain beside it.
  expect(readdirSync(folder)).toEqual(['picture.jpg'])
})

it('omits metadata that cannot be detected, and keeps what the caller gives', async () => {
  // Random bytes are no picture, so neither a size nor a thumbnail can be derived from them.
  const file = randomBytes(100)
  const { imageMessage } = await prepareWAMessageMedia({ image: file, width: 5 }, { upload })
  expect([imageMessage?.width, imageMessage?.jpegThumbnail]).toEqual([5, undefined])
  // All three count as not given, so the defaults apply.
  for (const nothing of [undefined, null as never, '']) {
    const content = { document: file, fileName: nothing, mimetype: nothing }
    const { documentMessage } = await prepareWAMessageMedia(content, { upload })
    expect(documentMessage).toMatchObject({ fileName: 'file', mimetype: 'application/pdf' })
  }
  const note = await prepareWAMessageMedia({ video: file, ptv: true, jpegThumbnail: null }, { upload })
  expect([note.ptvMessage?.mimetype, note.videoMessage]).toEqual(['video/mp4', undefined])
  await expect(prepareWAMessageMedia({ caption: 'nothing' }, { upload })).rejects.toThrow('Invalid media type')
})

it('tells the size of a picture that is too large for a thumbnail', async () => {
  // That is 49.9 million pixels. The size comes from the header and needs no decoding, so the
  // message has it even without a thumbnail.
  const image = withClaimedSize(await makePicture(0x336699ff), 8160, 6120)
  const { imageMessage } = await prepareWAMessageMedia({ image }, { upload })
  expect([imageMessage?.width, imageMessage?.height, imageMessage?.jpegThumbnail]).toEqual([8160, 6120, undefined])
})

it('caches an uploaded file without its caption, separately for encrypted and unencrypted uploads', async () => {
  const path = join(folder, 'picture.jpg')
  writeFileSync(path, await makePicture(0xff0000ff))
  const mediaCache = makeTimedCache({ seconds: 60 })
  const send = async (told: AnyMessageContent, options: Partial<MediaGenerationOptions> = {}) =>
    (await prepareWAMessageMedia({ image: { url: path }, ...told }, { upload, mediaCache, ...options })).imageMessage!
  upload.mockClear()

  const first = await send({ caption: 'For you', mimetype: 'image/png', width: 5 })
  // A width from the caller switches detection off, so the height stays empty instead of being
  // filled in from the file.
  expect([first.width, first.height]).toEqual([5, undefined])
  const second = await send({})
  expect(upload).toHaveBeenCalledTimes(1)
  // The cached entry includes what the first caller said about the file, here its type and width.
  // Only the caption belongs to the single message.
  expect(second.toJSON!()).toEqual({ ...first.toJSON!(), caption: undefined })

  // A newsletter gets the file unencrypted, so the encrypted entry can't serve it: the stored
  // bytes equal the original and there is no key.
  const plain = await send({}, { jid: '1@newsletter' })
  expect(service.files.get(plain.directPath!)).toEqual(await readFile(path))
  expect(plain.mediaKey).toBeUndefined()
  expect((await send({}, { mediaTypeOverride: 'thumbnail-link' })).mediaKey).not.toEqual(first.mediaKey)
  // One upload each for the encrypted, the newsletter and the `thumbnail-link` form.
  expect(upload).toHaveBeenCalledTimes(3)
})

it('uploads a picture given as bytes once for 20 simultaneous messages and a later one, each with its own caption', async () => {
  const image = await makePicture(0x777777ff)
  const options = sharing(image)
  const send = async (fields: AnyMessageContent) =>
    (await prepareWAMessageMedia({ image, ...fields }, options)).imageMessage!
  upload.mockClear()

  const captions = Array.from({ length: 20 }, (_, guest) => `Dear guest ${guest}`)
  const messages = await Promise.all(captions.map(caption => send({ caption, width: 5 })))
  // Several messages may have entered the queue before the first upload was done, so this number
  // is not fixed. When their turn comes they find the file uploaded and don't send it. The later
  // message must not add to it.
  const queued = options.upload.mock.calls.length
  const next = await send({ mimetype: 'image/png' })
  expect(upload).toHaveBeenCalledTimes(1)
  // The later one is neither encrypted nor queued
  expect(options.upload).toHaveBeenCalledTimes(queued)
  expect(messages.map(({ caption }) => caption)).toEqual(captions)
  // Unlike with a path, the first sender's width is not passed on: the later message has the
  // detected 640 and its own type.
  expect([messages[0]?.width, next.width, next.caption, next.mimetype]).toEqual([5, 640, undefined, 'image/png'])
  expect(next.jpegThumbnail?.length).toBeGreaterThan(0)
  for (const message of [messages.at(-1), next]) expect(await open(message)).toEqual(image)
})

it('neither reads nor fills the media cache for bytes that are given without their hash', async () => {
  const image = await makePicture(0xaaaaaaff)
  // Any access to the cache would throw. Without a hash there is nothing to tell these bytes from
  // others.
  const unused = () => {
    throw new Error('this cache holds text')
  }
  const options = { ...sharing(image), mediaCache: { get: unused, set: unused }, fileSha256B64: undefined }
  expect(await open((await prepareWAMessageMedia({ image }, options)).imageMessage)).toEqual(image)
})

it('a cached upload keeps no more memory than its own bytes', async () => {
  const image = await makePicture(0xccccccff)
  const set = vi.fn((_key: string, _entry: unknown) => {})
  await prepareWAMessageMedia({ image }, { ...sharing(image), mediaCache: { get: () => undefined, set } })
  // Node cuts small buffers from a shared pool, and caching such a slice would keep the whole pool
  // alive. The entry must therefore own a block of exactly its length.
  const entry = set.mock.calls[0]?.[1] as Buffer
  expect(entry.buffer.byteLength).toBe(entry.length)
})

it('when a shared upload fails, one of the waiting messages uploads the picture for the others', async () => {
  const image = await makePicture(0x999999ff)
  upload.mockClear()
  upload.mockRejectedValueOnce(new Error('the link broke'))
  const options = sharing(image)
  const guests = Array.from({ length: 20 }, () => prepareWAMessageMedia({ image }, options))
  const outcomes = await Promise.allSettled(guests)
  // Only the message whose upload broke is rejected. Of the other 19, one uploads again and 18 use
  // its result, which makes two calls.
  expect(outcomes.filter(({ status }) => status === 'rejected')).toHaveLength(1)
  expect(upload).toHaveBeenCalledTimes(2)
})

it('while the upload of a picture is stuck, the next message uploads it again if the link has room', async () => {
  const image = await makePicture(0xbbbbbbff)
  // This uplink has no queue and starts every upload immediately, as a link with room to spare
  // would.
  const options = sharing(image, { run: (_, send) => send() })
  let release = () => {}
  const isStuck = new Promise<void>(begun =>
    upload.mockImplementationOnce(() => {
      // `release` is set in time: code that awaits `isStuck` resumes only after this function has
      // returned.
      begun()
      return new Promise(resolve => (release = () => resolve({})))
    }),
  )
  const stuck = prepareWAMessageMedia({ image }, options)
  // The first message must have taken the one-time implementation by now, or the second could get
  // it and hang.
  await isStuck
  expect(await open((await prepareWAMessageMedia({ image }, options)).imageMessage)).toEqual(image)
  // Not before the second message is complete, which proves that it didn't wait. The first must
  // still finish before its folder is removed.
  release()
  await stuck
})

it('a picture that the caller writes into the buffer of the last one is uploaded anew', async () => {
  const image = await makePicture(0x888888ff)
  const { fileSha256B64: _, ...options } = sharing(image)
  for (let picture = 0; picture < 2; picture++) {
    // Same buffer object, different last byte. A cache that went by the object would return the
    // previous picture; the new hash prevents that.
    image[image.length - 1] = picture
    const { fileSha256B64 } = sharing(image)
    const { imageMessage } = await prepareWAMessageMedia({ image }, { ...options, fileSha256B64 })
    expect(await open(imageMessage)).toEqual(image)
  }
})

it('limits how many messages are prepared concurrently, and scales a shared picture once', async () => {
  const picture = await makePicture(0x00ff00ff)
  const scale = vi.spyOn(await getImageProcessingLibrary(), 'scale')
  let running = 0
  let most = 0
  const slowUpload: MediaUploadFunction = async () => {
    most = Math.max(most, ++running)
    await setTimeout(5)
    running--
    return { directPath: '/v/x' }
  }
  const messages = await Promise.all(
    Array.from({ length: 50 }, () => prepareWAMessageMedia({ image: picture }, { upload: slowUpload })),
  )
  // There is no media cache here, so each message has its own key although all share one
  // thumbnail. Keys are compared as text because a `Set` compares arrays by identity.
  expect(new Set(messages.map(({ imageMessage }) => `${imageMessage?.mediaKey}`)).size).toBe(50)
  expect(messages.every(({ imageMessage }) => imageMessage?.jpegThumbnail?.length)).toBe(true)
  expect(scale).toHaveBeenCalledTimes(1)
  expect(most).toBeGreaterThan(1)
  // Far below the 50 messages that were started together, so a limit must be at work.
  expect(most).toBeLessThan(20)
})

it.each<[string, number, (worker: Worker) => unknown]>([
  ['runs out of time, as in a suspended process', 0x111111ff, () => vi.advanceTimersByTime(62_000)],
  ['exits without a word', 0x222222ff, worker => worker.terminate()],
  ['fails', 0x333333ff, worker => worker.emit('error', new Error('EAGAIN'))],
])('makes the thumbnail for the next guest after a worker that %s', async (_, color, disturb) => {
  const image = await makePicture(color)
  const options = sharing(image)
  const send = async () => (await prepareWAMessageMedia({ image }, options)).imageMessage?.jpegThumbnail
  // Must come before the worker starts, so that its time limit runs on the fake clock. Other
  // timers stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // Node emits `worker` on `process` for each new thread. `once` disturbs only the first, so the
  // second guest's worker runs normally. Awaiting it here would block, as no worker exists yet.
  void once(process, 'worker').then(([worker]) => disturb(worker))
  // A lost thumbnail doesn't stop the message. Nor is the failure remembered, since it says
  // nothing about the picture.
  expect(await send()).toBeUndefined()
  expect(await send()).toBeDefined()
})

it('decodes a broken picture only once', async () => {
  const image = (await makePicture(0x444444ff)).subarray(0, 200)
  const scale = vi.spyOn(await getImageProcessingLibrary(), 'scale')
  // Here the picture itself is at fault, so the failure is remembered and the second guest doesn't
  // start another attempt.
  for (let guest = 0; guest < 2; guest++) await prepareWAMessageMedia({ image }, { upload })
  await expect(scale.mock.results[0]?.value).rejects.toThrow("The picture can't be decoded")
  expect(scale).toHaveBeenCalledTimes(1)
})

it('rejects a stream that another message is reading, and still sends that one', async () => {
  const picture = await makePicture(0x555555ff)
  const stream = new PassThrough()
  const send = (signal?: AbortSignal) => prepareWAMessageMedia({ image: { stream } }, { upload, options: { signal } })
  const first = send()
  // The stream stays open until both have been rejected, so the first message is still reading it.
  // The one with an aborted signal must not destroy a stream that it doesn't own.
  await Promise.all([send(), send(AbortSignal.abort())].map(other => expect(other).rejects.toThrow('read already')))
  stream.end(picture)
  expect(await open((await first).imageMessage)).toEqual(picture)
})

it.each(['1@lid', '1@newsletter'])('closing the socket destroys a stalled stream for %s', async jid => {
  const socket = new AbortController()
  const stream = Readable.from(
    (async function* () {
      yield randomBytes(10)
      socket.abort(new Error('Connection Closed'))
      // Never settles, so only the abort can end the preparation.
      await new Promise(() => {})
    })(),
  )
  const options = { signal: socket.signal }
  await expect(prepareWAMessageMedia({ image: { stream } }, { upload, jid, options })).rejects.toThrow(
    'Connection Closed',
  )
  // One comparison for both: the stream is destroyed, and no file name follows the `true`.
  expect([stream.destroyed, ...readdirSync(folder)]).toEqual([true])
})

it('leaves no file behind when the upload fails', async () => {
  // `upload` receives a path, so the temporary file already exists when this rejects, for
  // encrypted and unencrypted media alike.
  const fail = async () => Promise.reject(new Error('all hosts are down'))
  for (const jid of ['1@newsletter', '1@lid']) {
    const content = { image: { url: `data:image/jpeg;base64,${(await makePicture(1)).toString('base64')}` } }
    await expect(prepareWAMessageMedia(content, { upload: fail, jid })).rejects.toThrow('all hosts are down')
  }
  expect(readdirSync(folder)).toEqual([])
})
