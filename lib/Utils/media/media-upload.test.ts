import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { Agent, createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pino } from 'pino'
import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import { startService } from '../../../dev/service'
import { createSelfSigned } from '../../../dev/service/self-signed'
import type { SocketConfig } from '../../Types/config'
import { getWAUploadToServer, uploadMedia } from './media-upload'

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

/** What this platform's fetch goes through when it is given nothing else. */
const fetchDispatcher = () => Reflect.get(globalThis, Symbol.for('undici.globalDispatcher.1')) as object

async function upload(config: Partial<SocketConfig> = {}) {
  const file = randomBytes(8_000_000)
  const path = join(folder, 'file')
  await writeFile(path, file)
  const send = getWAUploadToServer({ customUploadHosts: [], logger, options: {}, ...config }, refreshMediaConn)
  const fileEncSha256B64 = createHash('sha256').update(file).digest('base64')
  const { mediaUrl, directPath } = await send(path, { mediaType: 'sticker', fileEncSha256B64, timeoutMs: 300 })
  expect(service.files.get(directPath!)?.equals(file)).toBe(true)
  return new URL(mediaUrl!)
}

it('uploads to the first host, with a credential and a token in the address', async () => {
  const { host, pathname } = await upload()
  expect(host).toBe(first.hostname)
  expect(pathname).toMatch(/^\/v\/mms\/image\/[\w-]{43}$/)
  expect((await upload({ customUploadHosts: [second] })).host).toBe(second.hostname)
})

it.each<[string, Host['fault']]>([
  ['answers with an error', 'error'],
  ['takes nothing in', 'stall'],
  ['redirects to http', { redirectTo: `http://${second.hostname}` }],
  ['redirects in a circle', { redirectTo: `https://${first.hostname}` }],
])('goes on to the next host when one %s', async (_, fault) => {
  first.fault = fault
  expect((await upload()).host).toBe(second.hostname)
  second.fault = fault
  await expect(upload()).rejects.toThrow('Media upload failed on all hosts')
})

it('uploads through a dispatcher of fetch as well', async () => {
  const options = { fetchAgent: fetchDispatcher() as never }
  expect((await upload(options)).host).toBe(first.hostname)
  for (const fault of ['error', 'stall', { redirectTo: `http://${second.hostname}` }] as const) {
    first.fault = fault
    expect((await upload(options)).host).toBe(second.hostname)
  }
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
  // A connection is not kept when the host answers before the client has said that this was all
  while (closed < 2) {
    expect(await uploadMedia({ url, filePath: path, headers: new Headers(), agent })).toEqual({ url: 'taken' })
  }
  host.close()
  host.closeAllConnections()
})
