/*
 * Runs downloads against a local service with two media hosts, or against a stubbed fetch where a
 * test controls the chunks or the moment they arrive. A file is encrypted by the upload code, put
 * on the service under its direct path, then downloaded and compared with its plaintext. The tests
 * share the hosts, so faults and stubs are cleared after each one.
 */
import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest'
import { type Service, startService } from '../../../dev/service'
import type { MediaDownloadOptions } from '../../Types/message-content'
import { statusCodeOf } from '../../Types/status-error'
import { downloadContentFromMessage } from './media-download'
import { encryptedStream } from './media-encryption'
import { toBuffer } from './media-source'
import { removeFiles } from './temporary-files'

let service: Service
beforeAll(async () => {
  service = await startService({ mediaHosts: 2 })
})
afterAll(() => service.stop())
afterEach(() => {
  vi.unstubAllGlobals()
  for (const host of service.media.hosts) delete host.fault
})

/** Puts an encrypted file on the media hosts. */
async function publish(length: number, directPath = `/v/${length}`) {
  const plain = randomBytes(length)
  const { encFilePath, mediaKey } = await encryptedStream(plain, 'image')
  const file = readFileSync(encFilePath)
  service.files.set(directPath, file)
  await removeFiles([encFilePath])
  // The direct path takes precedence, so this URL only supplies the host name.
  return { plain, file, message: { mediaKey, directPath, url: `https://${service.media.hosts[0]?.hostname}/old` } }
}

type Published = Awaited<ReturnType<typeof publish>>
const download = async ({ message }: Published, options?: MediaDownloadOptions) =>
  toBuffer(await downloadContentFromMessage(message, 'image', options))

it('gives every range of a file', async () => {
  // 36 bytes are two full cipher blocks and 4 bytes of a third. A range from 33, for example,
  // requests the file from byte 16: that block serves as IV, and the plaintext begins at 32.
  const published = await publish(36)
  const check = async (range: { startByte: number; endByte?: number }) => {
    // An end of 0 is no end
    const wanted = published.plain.subarray(range.startByte, range.endByte || undefined)
    expect(await download(published, range)).toEqual(wanted)
  }
  for (let startByte = 0; startByte <= 36; startByte++) {
    const ends = Array.from({ length: 37 - startByte }, (_, length) => startByte + length)
    await Promise.all([check({ startByte }), ...ends.map(endByte => check({ startByte, endByte }))])
  }
})

it('decrypts a file however it is chunked, and rejects a truncated or altered one', async () => {
  const published = await publish(40)
  const { plain, file } = published
  const answer = (...pieces: Uint8Array[]) =>
    vi.stubGlobal('fetch', async () => new Response(ReadableStream.from(pieces)))

  // The file has 58 bytes: 48 of ciphertext and 10 of MAC. Each position serves as a chunk border,
  // as a cut and as the altered byte. The MAC is compared before the padding is removed, so damage
  // shows as a wrong MAC, not as a padding error.
  for (let at = 0; at < file.length; at++) {
    answer(file.subarray(0, at), file.subarray(at))
    expect(await download(published)).toEqual(plain)
    answer(file.subarray(0, at))
    await expect(download(published)).rejects.toThrow('wrong MAC')
    const changed = Buffer.from(file)
    changed[at]! ^= 1
    answer(changed)
    await expect(download(published)).rejects.toThrow('wrong MAC')
  }
  answer(file)
  // The stub answers with status 200, but a range needs 206.
  await expect(download(published, { startByte: 32 })).rejects.toThrow('ignored the range')
})

it('resolves a direct path on its media host only, and follows redirects to https only', async () => {
  const published = await publish(1000)
  const [first, second] = service.media.hosts
  first!.fault = { redirectTo: `https://${second!.hostname}` }
  expect(await download(published)).toEqual(published.plain)
  expect(second!.requests).toEqual(['GET /v/1000'])

  first!.fault = { redirectTo: `http://${second!.hostname}` }
  await expect(download(published)).rejects.toThrow('Refused a redirect to http:')
  // The host redirects to itself: five redirects are followed, and the sixth throws.
  first!.fault = { redirectTo: `https://${first!.hostname}` }
  await expect(download(published)).rejects.toThrow('Too many redirects')

  const { mediaKey } = published.message
  // The first would extend the host name, the second would turn it into user info before another
  // host. Two leading slashes are refused as well.
  for (const directPath of ['.example.org/v/1000', '@example.org/v/1000', '//example.org/v/1000']) {
    await expect(downloadContentFromMessage({ mediaKey, directPath }, 'image')).rejects.toThrow('Invalid direct path')
  }
  await expect(downloadContentFromMessage({ mediaKey, url: 'http://example.org/v' }, 'image')).rejects.toThrow(
    'No valid media URL',
  )
})

it('times out when the host stalls', async () => {
  const published = await publish(100_000)
  service.media.hosts[0]!.fault = 'stall'
  // Only these two are faked, because the transfer and the yield below need the real event loop.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const stream = await downloadContentFromMessage(published.message, 'image')
  let outcome: unknown
  toBuffer(stream).then(
    () => (outcome = 'whole'),
    error => (outcome = statusCodeOf(error)),
  )
  // Each turn lets real I/O happen before the clock moves, until the idle timeout of 60 seconds
  // fails the read.
  while (outcome === undefined) {
    await yieldToEventLoop()
    vi.advanceTimersByTime(1000)
  }
  expect(outcome).toBe(408)
  vi.useRealTimers()
})

it.each([
  ['response', 'answer', undefined],
  ['idle', 'piece', undefined],
  ['total', 'piece', 30_000],
])('a process suspended longer than the %s timeout reads what has arrived', async (_, stoppedBefore, timeLimitMs) => {
  const published = await publish(40)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  vi.stubGlobal('fetch', async (_url: URL, { signal }: RequestInit) => {
    /** On waking up, the process runs the timer that is due before it reads. */
    const arrive = (what: string) => {
      // Fires the nearest timer: the idle one of 60 seconds, or in the last case the total one of
      // 30. The next line passes only if that didn't abort the request at once.
      if (what === stoppedBefore) vi.advanceTimersToNextTimer()
      signal?.throwIfAborted()
    }
    async function* pieces() {
      arrive('piece')
      yield published.file
    }
    arrive('answer')
    return new Response(ReadableStream.from(pieces()))
  })
  expect(await download(published, { options: { timeLimitMs } })).toEqual(published.plain)
  // A finished download must have cancelled both its idle and its total timer.
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})
