import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { DEFAULT_VERSION } from '../../Defaults/constants'
import { fetchLatestWaWebVersion, fetchLatestZodadezVersion } from './version-probe'

let answer: { status: number; body: string; headers?: unknown } = { status: 200, body: '' }
const server = createServer((request, response) => {
  answer.headers = request.headers
  response.writeHead(answer.status).end(request.url === '/sw.js' || request.url === '/version' ? answer.body : '')
})
let origin = ''
beforeAll(async () => {
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => {
  server.close()
})
afterEach(() => {
  vi.unstubAllEnvs()
})

const published = (version: string, line = 7) => `${'\n'.repeat(line - 1)}const version = [${version}]\n`

test('the published version is read from the seventh line of the file', async () => {
  vi.stubEnv('ZODADEZ_VERSION_URL', `${origin}/version`)
  answer = { status: 200, body: published('2, 3000,1999999999') }
  expect(await fetchLatestZodadezVersion()).toEqual({ version: [2, 3000, 1999999999], isLatest: true })
})

test.each([
  [
    'the version is on another line',
    { status: 200, body: published('2, 3000, 1999999999', 6) },
    'Could not parse version',
  ],
  ['the published version is older', { status: 200, body: published('2, 2999, 1999999999') }, 'older'],
  [
    'the request is refused',
    { status: 404, body: published('2, 3000, 1999999999') },
    'Failed to fetch latest Zodadez version',
  ],
])('falls back to the built-in version: %s', async (_, given, message) => {
  vi.stubEnv('ZODADEZ_VERSION_URL', `${origin}/version`)
  answer = given
  const probe = await fetchLatestZodadezVersion()
  expect(probe).toMatchObject({ version: DEFAULT_VERSION, isLatest: false })
  expect(probe.error).toMatchObject({ message: expect.stringContaining(message) })
})

test('without a version URL no request is sent', async () => {
  vi.stubEnv('ZODADEZ_VERSION_URL', '')
  expect(await fetchLatestZodadezVersion()).toEqual({ version: DEFAULT_VERSION, isLatest: false })
})

test("the web client's revision is found in its script, asked for as a browser does", async () => {
  vi.stubEnv('ZODADEZ_ORIGIN', origin)
  answer = { status: 200, body: String.raw`{\"client_revision\": 42,` }
  expect(await fetchLatestWaWebVersion({ headers: { 'User-Agent': 'mine' } })).toEqual({
    version: [2, 3000, 42],
    isLatest: true,
  })
  expect(answer.headers).toMatchObject({ 'sec-fetch-site': 'none', 'user-agent': 'mine' })

  const builtIn = { version: DEFAULT_VERSION, isLatest: false }
  expect(await fetchLatestWaWebVersion({ headers: { 'bad name': '' } })).toMatchObject(builtIn)
  answer = { status: 200, body: '' }
  expect(await fetchLatestWaWebVersion()).toMatchObject(builtIn)
})
