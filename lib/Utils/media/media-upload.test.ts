import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { Agent, createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { pino } from 'pino'
import { afterAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startService } from '../../../dev/service'
import { createSelfSigned } from '../../../dev/service/self-signed'
import type { SocketConfig } from '../../Types/config'
import { getWAUploadToServer, uploadMedia } from './media-upload'
import { prepareWAMessageMedia } from './prepare-media-message'

const service = await startService({ mediaHosts: 2 })
const folder = await mkdtemp(join(tmpdir(), 'upload-'))
afterAll(() => Promise.all([service.stop(), rm(folder, { recursive: true })]))

const [first, second] = service.media.hosts as [Host, Host]
type Host = (typeof service.media.hosts)[number]
const logger = pino({ level: 'silent' })
const refreshMediaConn = vi.fn(async () => ({
  auth: service.media.issueCredential(),
  ttl: 300,
  hosts: [first, second],
  fetchDate: new Date(),
}))
beforeEach(() => {
  refreshMediaConn.mockClear()
  for (const host of [first, second]) {
    delete host.fault
    host.requests.length = 0
  }
})

/** The global dispatcher that `fetch` uses by default. */
const fetchDispatcher = () => Reflect.get(globalThis, Symbol.for('undici.globalDispatcher.1')) as object

const makeSend = (config: Partial<SocketConfig> = {}) =>
  getWAUploadToServer({ customUploadHosts: [], logger, options: {}, ...config }, refreshMediaConn)

async function upload(config: Partial<SocketConfig> = {}, send = makeSend(config)) {
  // Only a host that stalls needs a time limit, and more bytes than the kernel's buffers take
  const stalls = first.fault === 'stall'
  const file = randomBytes(stalls ? 8_000_000 : 100_000)
  const path = join(folder, 'file')
  await writeFile(path, file)
  const fileEncSha256B64 = createHash('sha256').update(file).digest('base64')
  const sending = send(path, { mediaType: 'sticker', fileEncSha256B64, timeoutMs: stalls ? 300 : undefined })
  const { mediaUrl, directPath } = await (stalls ? advancePastStalls(sending) : sending)
  expect(service.files.get(directPath!)?.equals(file)).toBe(true)
  return new URL(mediaUrl!)
}

/** Fakes the timers, and calls `step` to advance them until the uploads have settled. */
async function withClock<T>(uploads: Promise<T>, step: () => void): Promise<T> {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  const ended = uploads.then(
    () => true,
    () => true,
  )
  while (!(await Promise.race([ended, yieldToEventLoop(false)]))) step()
  vi.useRealTimers()
  return uploads
}

/** Time passes only while a stalling host is being waited for, so a healthy one is never late on a busy machine. */
function advancePastStalls<T>(sending: Promise<T>): Promise<T> {
  const stalled = () => [first, second].flatMap(host => (host.fault === 'stall' ? host.requests : [])).length
  let seen = stalled()
  return withClock(sending, () => {
    if (stalled() > seen) vi.advanceTimersByTime(300)
    seen = stalled()
  })
}

it('uploads to the first host, with a credential and a token in the address', async () => {
  const { host, pathname } = await upload()
  expect(host).toBe(first.hostname)
  expect(pathname).toMatch(/^\/v\/mms\/image\/[\w-]{43}$/)
  expect((await upload({ customUploadHosts: [second] })).host).toBe(second.hostname)
})

it.each<[string, Host['fault']]>([
  ['answers with an error', 'error'],
  ['stalls', 'stall'],
  ['redirects to http', { redirectTo: `http://${second.hostname}` }],
  ['redirects in a circle', { redirectTo: `https://${first.hostname}` }],
])('goes on to the next host when one %s', async (_, fault) => {
  first.fault = fault
  expect((await upload()).host).toBe(second.hostname)
  second.fault = fault
  await expect(upload()).rejects.toThrow('Media upload failed on all hosts')
})

it.each([
  ['skips', 'stalled', 'stall', 1],
  ['still tries', 'answered with an error', 'error', 2],
] as const)('%s a media host for the next file after it has %s', async (_, _reason, fault, times) => {
  first.fault = fault
  const send = makeSend()
  await upload({}, send)
  await upload({}, send)
  expect(first.requests).toHaveLength(times)
})

it('still tries a host that has stalled, when the other one fails', async () => {
  const send = makeSend()
  first.fault = 'stall'
  await upload({}, send)
  delete first.fault
  second.fault = 'error'
  expect((await upload({}, send)).host).toBe(first.hostname)
})

it('when every host stalls, fails the uploads that were queued by then, but no later ones', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const upload = makeSend()
  const order = (mediaUploadTimeoutMs?: number) =>
    prepareWAMessageMedia({ document: randomBytes(100) }, { upload, mediaUploadTimeoutMs }).then(
      () => 'arrived',
      error => error.message,
    )
  const untilRequested = async (host: Host) => {
    while (!host.requests.length) await yieldToEventLoop()
  }
  first.fault = second.fault = 'stall'
  // More than are prepared at once
  const batch = Array.from({ length: 10 }, () => order())
  const withLongerTimeout = order(600_000)
  await untilRequested(first)
  vi.advanceTimersByTime(61_000)
  await untilRequested(second)

  vi.advanceTimersByTime(1000)
  first.fault = second.fault = undefined
  const later = order()
  vi.advanceTimersByTime(60_000)
  expect(await Promise.all(batch)).toEqual(Array(10).fill('Media upload failed on all hosts'))
  expect(await Promise.all([withLongerTimeout, later])).toEqual(['arrived', 'arrived'])
})

it('uploads through a fetch dispatcher', async () => {
  const options = { fetchAgent: fetchDispatcher() as never }
  expect((await upload(options)).host).toBe(first.hostname)
  for (const fault of ['error', 'stall', { redirectTo: `http://${second.hostname}` }] as const) {
    first.fault = fault
    expect((await upload(options)).host).toBe(second.hostname)
  }
})

it('returns a file id that is too long for a number as text', async () => {
  vi.stubGlobal('fetch', async () => new Response('{"url":"taken","fbid": 123456789012345678}'))
  onTestFinished(() => void vi.unstubAllGlobals())
  const path = join(folder, 'cover')
  await writeFile(path, 'cover')
  const reply = await uploadMedia({
    url: 'https://host',
    filePath: path,
    headers: {},
    agent: fetchDispatcher() as never,
  })
  expect(reply?.fbid).toBe('123456789012345678')
})

it('follows a redirect to https', async () => {
  first.fault = { redirectTo: `https://${second.hostname}` }
  expect((await upload()).host).toBe(second.hostname)
  expect(first.requests).toHaveLength(1)
})

it('asks for a new credential when a host refuses the old one', async () => {
  refreshMediaConn.mockImplementationOnce(async () => ({
    auth: 'run out',
    ttl: 300,
    hosts: [first, second],
    fetchDate: new Date(),
  }))
  expect((await upload()).host).toBe(second.hostname)
  expect(refreshMediaConn.mock.calls).toEqual([[false], [true]])
})

it('reuses the connection when the host answers before the local file is closed', async () => {
  const closing = vi.spyOn(fs, 'close').mockImplementation(() => {})
  onTestFinished(() => {
    for (const [file] of closing.mock.calls) fs.closeSync(file)
    closing.mockRestore()
  })
  await upload()
  const { connections } = first
  await upload()
  expect(first.connections).toBe(connections)
  expect(closing).toHaveBeenCalledTimes(2)
})

it('tries again when a kept connection turns out to be closed', async () => {
  const { key, certificate } = createSelfSigned()
  const seen = new WeakSet<object>()
  let closed = 0
  const host = createServer({ key, cert: certificate }, (request, response) => {
    if (seen.has(request.socket)) {
      closed++
      return request.socket.destroy()
    }
    seen.add(request.socket)
    return request.resume().once('end', () => response.end('{"url":"taken"}'))
  }).listen(0, '127.0.0.1')
  await once(host, 'listening')

  const path = join(folder, 'small')
  await writeFile(path, 'small')
  const agent = new Agent({ keepAlive: true, rejectUnauthorized: false })
  const url = new URL(`https://127.0.0.1:${(host.address() as AddressInfo).port}`)
  for (let file = 0; file < 3; file++) {
    expect(await uploadMedia({ url, filePath: path, headers: new Headers(), agent })).toEqual({ url: 'taken' })
  }
  expect(closed).toBe(2)
  host.close()
  host.closeAllConnections()
})

/** A host behind a slow link. As with the kernel's send buffer, writes complete long before they arrive. */
async function uploadSlowly(sizes: number[], bytesPerSecond: (arrived: number) => number) {
  const { key, certificate } = createSelfSigned()
  const inFlight = new Set<{ left: number; answer: () => void }>()
  const seen = { posts: 0, arrived: 0, maxConcurrent: 0, seconds: 0 }
  const host = createServer({ key, cert: certificate }, async (request, response) => {
    seen.posts++
    inFlight.add({ left: (await buffer(request)).length, answer: () => response.end('{"url":"taken"}') })
  }).listen(0, '127.0.0.1')
  await once(host, 'listening')
  onTestFinished(() => host.close().closeAllConnections())

  for (const size of new Set(sizes)) await writeFile(join(folder, `${size}`), Buffer.alloc(size))
  const hosts = [{ hostname: `127.0.0.1:${(host.address() as AddressInfo).port}` }]
  const fetchAgent = new Agent({ rejectUnauthorized: false })
  const connection = { auth: '', ttl: 300, hosts, fetchDate: new Date() }
  const send = getWAUploadToServer({ customUploadHosts: [], fetchAgent, logger, options: {} }, async () => connection)
  const uploads = sizes.map(size => send(join(folder, `${size}`), { mediaType: 'image', fileEncSha256B64: '' }))

  const results = await withClock(Promise.allSettled(uploads), () => {
    if (!inFlight.size) return
    vi.advanceTimersByTime(1000)
    seen.seconds++
    seen.maxConcurrent = Math.max(seen.maxConcurrent, inFlight.size)
    const share = bytesPerSecond(seen.arrived) / inFlight.size
    for (const file of inFlight) {
      file.left -= share
      if (file.left > 0) continue
      inFlight.delete(file)
      seen.arrived++
      file.answer()
    }
  })
  return { ...seen, failed: results.filter(({ status }) => status === 'rejected').length }
}

const KBIT_100 = 12_000
const pictures = (count: number) => Array<number>(count).fill(200_000)

it.each<[string, number[], (arrived: number) => number, object]>([
  ['16 pictures, one after another', pictures(16), () => KBIT_100, { maxConcurrent: 1 }],
  ['a photo that takes minutes', [3_000_000], () => KBIT_100, {}],
  ['the rest of a batch that began on a fast link', pictures(32), arrived => (arrived < 16 ? 1e9 : KBIT_100), {}],
])('sends at 100 kbit/s %s, each once', async (_, sizes, speed, more) => {
  expect(await uploadSlowly(sizes, speed)).toMatchObject({ failed: 0, posts: sizes.length, ...more })
})

it('gives up an upload that makes no progress', async () => {
  const { failed, seconds } = await uploadSlowly(pictures(1), () => 0)
  expect(failed).toBe(1)
  expect(seconds).toBeLessThan(100)
})
