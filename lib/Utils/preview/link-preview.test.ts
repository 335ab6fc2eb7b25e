import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type RequestListener } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { setTimeout, setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'
import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import { createSelfSigned } from '../../../dev/service/self-signed'
import { trustCertificate } from '../../../dev/service/trust'
import { Jimp } from '../media/jimp'
import { getUrlInfo } from './link-preview'

/** Loopback addresses that the tests treat as public. */
const internet = vi.hoisted(() => new Set<string>())
vi.mock('./public-address', async importOriginal => {
  const { isPublicAddress } = await importOriginal<typeof import('./public-address')>()
  return { isPublicAddress: (address: string) => internet.has(address) || isPublicAddress(address) }
})

const picture = await new Jimp({ width: 400, height: 200, color: 0x336699ff }).getBuffer('image/png')
let pages: Record<string, string | { location: string }> = {}
let requests: string[] = []
/** Each request takes a second on it. */
let clock = 0
vi.spyOn(performance, 'now').mockImplementation(() => clock)
const wait = (ms: number) => {
  clock += ms
  // The cache reads the clock once a millisecond
  return setTimeout(2)
}
let lastHeaders: IncomingHttpHeaders = {}
let sendSlowPicture = () => {}
/** Lets time pass once a picture has been asked for, and what the server says at once has arrived. */
const advanceDuring = async (path: string, ms: number, silentMs = 0) => {
  while (!requests.includes(path)) await yieldToEventLoop()
  for (let turn = 0; turn < 100; turn++) await yieldToEventLoop()
  clock += silentMs
  await vi.advanceTimersByTimeAsync(ms)
  vi.useRealTimers()
}
const ZIPPED_PAGE = { 'content-type': 'text/html', 'content-encoding': 'gzip' }
const answer: RequestListener = (request, response) => {
  const path = `${request.url}`
  requests.push(path)
  clock += 1000
  lastHeaders = request.headers
  const page = pages[path]
  if (path === '/picture.png') response.end(picture)
  else if (typeof page === 'string') response.writeHead(200, ZIPPED_PAGE).end(gzipSync(page))
  else if (page) response.writeHead(302, page).end()
  else if (path === '/slow') response.writeHead(200, { 'content-type': 'text/html' }).write('<title>Slow</title>')
  else if (path.startsWith('/slow.png')) sendSlowPicture = () => response.end(picture)
  else if (path.startsWith('/huge.png')) response.write(picture)
  else if (path === '/menu.pdf') response.writeHead(200, { 'content-type': 'application/pdf' }).write('%PDF')
  else if (path === '/cut') response.destroy()
  else response.writeHead(404).end()
}
const { key, certificate } = createSelfSigned()
const distrust = trustCertificate(certificate)
const plain = createServer(answer).listen(0, '127.0.0.1')
const secure = createSecureServer({ key, cert: certificate }, answer).listen(0, '127.0.0.1')
await Promise.all([once(plain, 'listening'), once(secure, 'listening')])
const portOf = (server: typeof plain | typeof secure) => (server.address() as AddressInfo).port
const site = `http://127.0.0.1:${portOf(plain)}`
const secureSite = `https://127.0.0.1:${portOf(secure)}`

beforeEach(() => {
  internet.clear()
  internet.add('127.0.0.1')
  requests = []
})
afterAll(() => {
  for (const server of [plain, secure]) {
    server.close()
    server.closeAllConnections()
  }
  distrust()
})

it('tells title, description and picture of a page', async () => {
  pages = {
    '/party': `<!doctype html><title>Other</title><meta content='Dana &amp; Omer&#39;s&#x20;wedding' property=og:title>
      <meta name="description" content="You are
      invited"><meta property="og:image" content="picture.png">`,
  }
  const url = `${site}/party`
  const info = await getUrlInfo(url)
  expect(info).toMatchObject({
    'canonical-url': url,
    'matched-text': url,
    title: "Dana & Omer's wedding",
    description: 'You are invited',
    originalThumbnailUrl: `${site}/picture.png`,
  })
  expect((await Jimp.read(Buffer.from(info!.jpegThumbnail!))).width).toBe(192)

  const uploadImage = vi.fn(async () => ({ directPath: '/v/1' }))
  const fine = await getUrlInfo(url, { uploadImage })
  expect(fine?.highQualityThumbnail).toMatchObject({ directPath: '/v/1', width: 400, height: 200 })
  expect((await Jimp.read(Buffer.from(fine!.jpegThumbnail!))).width).toBe(32)
})

it('fetches a page once for concurrent guests, and a picture once for all pages that share it', async () => {
  pages = {}
  for (const guest of ['/ann', '/bob'])
    pages[guest] = '<title>Party</title><meta property=og:image content=picture.png>'
  const load = (page: string) => getUrlInfo(site + page, { thumbnailWidth: 50 })
  const previews = await Promise.all(['/ann', '/ann', '/bob'].map(load))
  expect(previews.every(preview => preview?.jpegThumbnail?.length)).toBe(true)
  expect(requests.sort()).toEqual(['/ann', '/bob', '/picture.png'])
})

it("changing one guest's preview leaves the next one's as it is", async () => {
  pages = { '/shared': '<title>Party</title>' }
  const load = () => getUrlInfo(`${site}/shared`)
  Object.assign((await load())!, { title: 'Dear Ann' })
  expect((await load())?.title).toBe('Party')
})

it('keeps a preview for minutes, even if its picture is too large or cannot be decoded', async () => {
  const withPicture = (path: string) => `<title>Party</title><meta property=og:image content=${path}>`
  pages = {
    '/whole': withPicture('picture.png'),
    '/undecodable': withPicture('party.webp'),
    '/party.webp': `RIFF\0\0\0\0WEBPVP8X${'\0'.repeat(20)}`,
    '/unknown': withPicture('whole'),
    '/large': withPicture('large.png'),
    '/large.png': picture.toString('latin1').padEnd(5 * 1024 * 1024),
  }
  const load = () => Promise.all(['/whole', '/undecodable', '/unknown', '/large'].map(page => getUrlInfo(site + page)))
  const previews = await load()
  expect(previews.map(preview => !!preview?.jpegThumbnail)).toEqual([true, false, false, false])
  requests = []
  await wait(9 * 60_000)
  expect(await load()).toEqual(previews)
  expect(requests).toEqual([])
})

const LATE = '<title>Party</title><meta property=og:image content=late.png>'
it.each([
  ['lacks its picture', '/late', LATE],
  ['is down', '/down', undefined],
  ['breaks off', '/cut', undefined],
])('serves the stale result while one caller revalidates a page that %s', async (_, path, page) => {
  pages = page ? { [path]: page } : {}
  const load = () => getUrlInfo(site + path).catch(() => {})
  const without = await load()
  const tookMs = 1000 * requests.length
  requests = []
  await wait(0.9 * tookMs)
  await load()
  expect(requests).toEqual([])
  await wait(0.2 * tookMs)
  pages = { [path]: LATE, '/late.png': { location: '/picture.png' } }
  // On a busy machine the picture may take longer than anybody waits for it
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const [preview, meanwhile] = await Promise.all([load(), load()])
  await vi.advanceTimersByTimeAsync(2)
  vi.useRealTimers()
  expect(preview).toMatchObject({ title: 'Party', jpegThumbnail: expect.any(Buffer) })
  expect(meanwhile).toEqual(without)
  expect(await load()).toEqual(preview)
})

it('keeps the stale preview when its revalidation fails', async () => {
  pages = { '/gone': '<title>Party</title><meta property=og:image content=gone.png>' }
  const load = () => getUrlInfo(`${site}/gone`)
  const preview = await load()
  await wait(1000 * requests.length)
  pages = {}
  expect(await load()).toEqual(preview)
  expect(await load()).toEqual(preview)
  expect(requests).toEqual(['/gone', '/gone.png', '/gone'])
})

it.each([
  ['does not retry a picture that is too large for a slow connection', 7999, undefined],
  ['retries a picture that stalled', 8000, expect.any(Buffer)],
])('%s', async (_, silentMs, jpegThumbnail) => {
  const path = `/huge.png?${silentMs}`
  const load = (picture: string) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    pages = { [`/${silentMs}`]: `<title>Party</title><meta property=og:image content=${picture}>` }
    return getUrlInfo(`${site}/${silentMs}`)
  }
  const preview = load(path)
  await advanceDuring(path, 10_000, silentMs)
  expect(await preview).toMatchObject({ title: 'Party' })
  await wait(60_000)
  expect(await load('picture.png')).toMatchObject({ title: 'Party', jpegThumbnail })
  await vi.advanceTimersByTimeAsync(2)
  vi.useRealTimers()
})

it('waits at most a second for the revalidation of a shared picture that stalled', async () => {
  pages = {}
  for (const page of ['/guest1', '/guest2', '/guest3'])
    pages[page] = '<title>Party</title><meta property=og:image content=slow.png?shared>'
  const load = async (page: string, ms: number) => {
    requests = []
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const preview = getUrlInfo(site + page)
    await advanceDuring('/slow.png?shared', ms, ms)
    expect(await preview).not.toHaveProperty('jpegThumbnail')
  }
  await load('/guest1', 10_000)
  await wait(12_000)
  await load('/guest2', 1000)

  sendSlowPicture()
  const arrived = async () => expect(await getUrlInfo(`${site}/guest2`)).toHaveProperty('jpegThumbnail')
  await vi.waitFor(arrived, 60_000)
  expect(await getUrlInfo(`${site}/guest3`)).toHaveProperty('jpegThumbnail')
  expect(requests).toEqual(['/guest2', '/slow.png?shared', '/guest3'])
})

it.each([
  ['its preview is older than ten minutes', '<title>Old</title>', 601_000],
  ['its failure is older than twenty times the time that it took', undefined, 21_000],
])('loads a page again when %s', async (_, page, age) => {
  const path = `/aged-${age}`
  pages = page ? { [path]: page } : {}
  const load = () => getUrlInfo(site + path)
  await load()
  await wait(age)
  pages = { [path]: '<title>New</title>' }
  expect(await Promise.all([load(), load()])).toMatchObject([{ title: 'New' }, { title: 'New' }])
  expect(requests).toHaveLength(2)
})

it('fetches a page for an open socket after a closed one has requested it', async () => {
  pages = { '/shared': '<title>Party</title>' }
  const ask = (signal?: AbortSignal) => getUrlInfo(`${site}/shared`, { fetchOpts: { signal } })
  const [ended, live] = await Promise.allSettled([ask(AbortSignal.abort(new Error('Connection Closed'))), ask()])
  expect(ended).toMatchObject({ reason: { message: 'Connection Closed' } })
  expect(live).toMatchObject({ value: { title: 'Party' } })
})

it('omits an unavailable picture from the preview, but rejects if the caller wants it uploaded', async () => {
  pages = { '/lost': '<title>Party</title><meta property=og:image content=lost.png>' }
  const url = `${site}/lost`
  expect(await getUrlInfo(url)).toMatchObject({ title: 'Party' })
  await expect(getUrlInfo(url, { uploadImage: vi.fn() })).rejects.toThrow('not there')
})

it('adds custom headers, given as pairs, to the default ones', async () => {
  await getUrlInfo(`${site}/in-hebrew`, { fetchOpts: { headers: [['Accept-Language', 'he']] } })
  const wanted = { accept: '*/*', 'user-agent': expect.stringContaining('like Twitterbot') }
  expect(lastHeaders).toMatchObject({ 'accept-language': 'he', ...wanted })
})

it('follows redirects of a page only within its site, and never from https to http', async () => {
  const unsafe = secureSite.replace('https', 'http')
  pages = {
    '/older': { location: '/old' },
    '/old': { location: `${secureSite}/new` },
    '/new': '<title>New</title>',
    '/away': { location: `https://localhost:${portOf(secure)}/new` },
    '/folder': { location: `${unsafe}/folder/` },
    '/folder/': { location: Buffer.from('/חתונה').toString('latin1') },
    [encodeURI('/חתונה')]: '<title>Wedding</title>',
    '/down': { location: `${site}/new` },
    '/unsafe': { location: `${unsafe}/unsafe` },
  }
  expect(await getUrlInfo(`${secureSite}/folder`)).toMatchObject({ title: 'Wedding' })
  expect(await getUrlInfo(`${site}/older`)).toMatchObject({ title: 'New', 'canonical-url': `${secureSite}/new` })
  await expect(getUrlInfo(`${site}/away`)).rejects.toThrow('Refused a redirect to localhost')
  for (const page of ['/down', '/unsafe'])
    await expect(getUrlInfo(secureSite + page)).rejects.toThrow('Refused a redirect to http')
})

it('gives nothing for a page without a title, and does not wait for a slow one', async () => {
  pages = { '/untitled': '<p>Hello' }
  expect(await getUrlInfo(`${site}/untitled`)).toBeUndefined()
  expect(await getUrlInfo(`${site}/missing`)).toBeUndefined()
  await expect(getUrlInfo(`${site}/slow`, { fetchOpts: { timeout: 200 } })).rejects.toThrow()
})

it('reads nothing of a file that is no page', async () => {
  const [info, [, response]] = await Promise.all([getUrlInfo(`${site}/menu.pdf`), once(plain, 'request')])
  expect(info).toBeUndefined()
  if (!response.closed) await once(response, 'close')
})

it('gives a picture a time limit of its own', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  pages = { '/album': '<title>Party</title><meta property=og:image content=slow.png>' }
  const load = getUrlInfo(`${site}/album`)
  await advanceDuring('/slow.png', 9999)
  sendSlowPicture()
  expect(await load).toMatchObject({ jpegThumbnail: expect.any(Buffer) })
})

it('reads a page that arrived while Android had stopped the process', async () => {
  pages = { '/stopped': '<title>Party</title>' }
  plain.once('request', () => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1200))
  expect(await getUrlInfo(`${site}/stopped`, { fetchOpts: { timeout: 1100 } })).toMatchObject({ title: 'Party' })
})

it('blocks private addresses and local files (SSRF)', async () => {
  const uploadImage = vi.fn(async () => ({ directPath: '/v/1' }))
  pages = {
    '/old': { location: '/new' },
    '/new': '<title>Page</title><meta property=og:image content=old.png>',
    '/old.png': { location: '/picture.png' },
  }
  const path = ['/old', '/new', '/old.png', '/picture.png']
  for (let allowed = 0; allowed <= path.length; allowed++) {
    requests = []
    const isPublic = vi.spyOn(internet, 'has').mockImplementation(() => requests.length < allowed)
    await getUrlInfo(`${site}/old`, { thumbnailWidth: 100 + allowed }).catch(() => {})
    isPublic.mockRestore()
    expect(requests).toEqual(path.slice(0, allowed))
  }

  for (const [number, image] of [`file://${import.meta.filename}`, import.meta.filename].entries()) {
    pages[`/page${number}`] = `<title>Page</title><meta property="og:image" content="${image}">`
    expect(await getUrlInfo(`${site}/page${number}`)).not.toHaveProperty('jpegThumbnail')
    await getUrlInfo(`${site}/page${number}`, { uploadImage }).catch(() => {})
  }
  expect(uploadImage).not.toHaveBeenCalled()

  internet.clear()
  requests = []
  const hosts = ['127.0.0.1', '2130706433', '[::ffff:127.0.0.1]', 'localhost']
  const urls = hosts.map(host => `http://${host}:${portOf(plain)}/page`)
  for (const url of [...urls, `https://localhost:${portOf(secure)}/picture.png`, 'localhost']) {
    await expect(getUrlInfo(url)).rejects.toThrow('not on the open internet')
  }
  expect(requests).toEqual([])
})
