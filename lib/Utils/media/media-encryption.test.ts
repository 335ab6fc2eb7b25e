/*
 * Encrypts media from buffers, streams, paths and URLs into temporary files, then decrypts and
 * hashes those files independently to check the results. Each test gets its own temporary folder
 * through the environment, so that leftover files can be listed and are removed with it. The later
 * tests cover failing sources and disks, slow streams and the length limit.
 */
import { createDecipheriv, createHash, createHmac, randomBytes } from 'node:crypto'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { encryptedStream, getRawMediaUploadData } from './media-encryption'
import { getMediaKeys } from './media-keys'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'encryption-'))
  // Node's tmpdir() reads TMPDIR on POSIX systems and TEMP on Windows.
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, folder)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest()
const decrypt = (ciphertext: Uint8Array, key: Uint8Array, iv: Uint8Array) => {
  const decipher = createDecipheriv('aes-256-cbc', key, iv)
  // final() throws on wrong padding, so this checks the end of the file too.
  return Buffer.concat([decipher.update(ciphertext), decipher.final()])
}

it('encrypts files of any length', async () => {
  // These lengths cover every remainder of the 16-byte block. Padding is always added: 0 bytes
  // become 16 of ciphertext, and 16 become 32.
  for (let length = 0; length <= 100; length++) {
    const plain = randomBytes(length)
    const sealed = await encryptedStream(plain, 'image')
    const file = readFileSync(sealed.encFilePath)
    const ciphertext = file.subarray(0, -10)
    const { iv, cipherKey, macKey } = getMediaKeys(sealed.mediaKey, 'image')

    expect(decrypt(ciphertext, cipherKey, iv)).toEqual(plain)
    // The MAC covers the IV and then the ciphertext, while fileEncSha256 below covers the
    // ciphertext and the MAC.
    const mac = createHmac('sha256', macKey).update(iv).update(ciphertext).digest()
    expect(file.subarray(-10)).toEqual(mac.subarray(0, 10))
    expect(sealed).toMatchObject({
      fileLength: length,
      fileSha256: sha256(plain),
      fileEncSha256: sha256(file),
      mac: file.subarray(-10),
    })
  }
})

it('reads the source in whatever pieces it comes', async () => {
  const plain = randomBytes(600_000)
  // The cuts lie at the ends, around a cipher block, and in the middle. With a cut at 0 an empty
  // piece comes first, then one of 600,000 bytes, which is encrypted in slices of 262,144, 262,144
  // and 75,712.
  for (const at of [0, 1, 15, 16, 17, 300_000, plain.length]) {
    const stream = Readable.from([plain.subarray(0, at), plain.subarray(at)])
    const sealed = await encryptedStream({ stream }, 'video', { saveOriginalFileIfRequired: true })
    const { iv, cipherKey } = getMediaKeys(sealed.mediaKey, 'video')
    const ciphertext = readFileSync(sealed.encFilePath).subarray(0, -10)

    expect(decrypt(ciphertext, cipherKey, iv).equals(plain)).toBe(true)
    expect(readFileSync(sealed.originalFilePath!).equals(plain)).toBe(true)
    await expect(encryptedStream({ stream }, 'video')).rejects.toThrow('read already')
  }
})

it('leaves nothing behind when the source or the disk fails', async () => {
  async function* breaking() {
    // The first piece arrives whole, so the output files already exist when the source fails and
    // have to be removed.
    yield randomBytes(100_000)
    throw new Error('cut')
  }
  const broken = () => ({ stream: Readable.from(breaking()) })
  await expect(encryptedStream(broken(), 'image', { saveOriginalFileIfRequired: true })).rejects.toThrow('cut')
  await expect(getRawMediaUploadData(broken(), 'image')).rejects.toThrow('cut')
  await expect(encryptedStream({ url: join(folder, 'missing') }, 'image')).rejects.toThrow('ENOENT')
  expect(readdirSync(folder)).toEqual([])

  // Now the source is intact, but no output file can be created. The stream must be destroyed all
  // the same.
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, join(folder, 'missing'))
  const stream = Readable.from([randomBytes(10)])
  await expect(encryptedStream({ stream }, 'image')).rejects.toThrow('ENOENT')
  expect(stream.destroyed).toBe(true)
})

it('waits a minute for each piece of a stream, and no longer', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  async function* slow(lastPauseMs: number) {
    // The first stream takes 177 seconds in all and still succeeds, because the limit of 60
    // seconds starts anew for each piece. Only the pause of 1e9 ms exceeds it.
    for (const pauseMs of [59_000, 59_000, lastPauseMs]) {
      await new Promise(resolve => setTimeout(resolve, pauseMs))
      yield randomBytes(10)
    }
  }
  const outcomes = Promise.allSettled([
    encryptedStream({ stream: Readable.from(slow(59_000)) }, 'image'),
    getRawMediaUploadData({ stream: Readable.from(slow(1e9)) }, 'image'),
  ])
  let isOver = false
  void outcomes.then(() => {
    isOver = true
  })
  // Small steps with a real turn of the event loop between them let a piece arrive and the next
  // wait begin before the clock moves on.
  while (!isOver) {
    await yieldToEventLoop()
    vi.advanceTimersByTime(1000)
  }
  expect(await outcomes).toMatchObject([{ value: { fileLength: 30 } }, { reason: { message: 'Timed Out' } }])
})

it('applies maxContentLength only to files fetched from a URL', async () => {
  const file = randomBytes(1000)
  // Port 0 lets the system choose a free port, which is known only once the server is listening.
  const host = createServer((_, response) => response.end(file)).listen(0, '127.0.0.1')
  await new Promise(resolve => host.once('listening', resolve))
  const url = `http://127.0.0.1:${(host.address() as { port: number }).port}/picture`

  // The limit is inclusive: 1000 bytes pass a limit of 1000 and fail one of 999.
  expect(await encryptedStream({ url }, 'image', { opts: { maxContentLength: 1000 } })).toMatchObject({
    fileSha256: sha256(file),
  })
  await expect(encryptedStream({ url }, 'image', { opts: { maxContentLength: 999 } })).rejects.toThrow(
    'content length exceeded when encrypting "remote"',
  )
  // A buffer is already in memory, so the same limit of 999 doesn't apply to it.
  expect(await encryptedStream(file, 'image', { opts: { maxContentLength: 999 } })).toMatchObject({ fileLength: 1000 })
  host.close()
})
