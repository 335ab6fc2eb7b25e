import { lookup } from 'node:dns'
import { request as httpRequest, type IncomingHttpHeaders, type IncomingMessage } from 'node:http'
import { request as httpsRequest } from 'node:https'
import { isIP, type LookupFunction } from 'node:net'
import { pipeline, type Readable } from 'node:stream'
import { constants, createGunzip } from 'node:zlib'
import type { HttpHeaders } from '../../Types/http'
import { headersByName } from '../common/http-headers'
import { redirectTarget } from '../media/http-download'
import { isPublicAddress } from './public-address'

interface PublicRequest {
  headers?: HttpHeaders
  signal: AbortSignal
}

interface Reader<T> {
  read(body: Readable, headers: IncomingHttpHeaders): Promise<T>
  mayFollow?(from: URL, to: URL): boolean
}

/**
 * Fetches an untrusted URL. Against SSRF and DNS rebinding, the check is made at connect time, on the very IP addresses
 * that are used. Returns the final URL and what `read` made of the body, or `undefined` for a status other than 200.
 */
export async function fetchPublic<T>(
  url: URL,
  { read, mayFollow = () => true, ...request }: PublicRequest & Reader<T>,
  redirects = 0,
): Promise<{ url: URL; content: T } | undefined> {
  const response = await open(url, request)
  const { statusCode = 0, headers: head } = response
  if (statusCode >= 300 && statusCode < 400 && head.location) {
    response.destroy()
    const target = redirectTarget(readLocation(head.location, url), url, redirects)
    if (!mayFollow(url, target)) throw new Error(`Refused a redirect to ${target.host}`)
    return fetchPublic(target, { ...request, read, mayFollow }, redirects + 1)
  }
  if (statusCode !== 200) {
    response.destroy()
    return undefined
  }
  try {
    return { url, content: await read(decompress(response), head) }
  } finally {
    response.destroy()
  }
}

/** Resolves a redirect's `Location`, and corrects common mistakes of servers. */
function readLocation(location: string, from: URL): string {
  // Node reads headers as Latin-1. This may be UTF-8 that should have been escaped
  const text = Buffer.from(location, 'latin1').toString()
  const target = new URL(text.includes('\ufffd') ? location : text, from)
  // Behind a TLS proxy a server may write "http:" for its own https pages. But a redirect from an https page to its own
  // http version is a real downgrade, which `redirectTarget` refuses
  const secure = target.href.replace(/^http:/, 'https:')
  const isItself = from.protocol === 'https:' && isSameSite(from, target) && from.port === target.port
  return isItself && secure !== from.href ? secure : target.href
}

/** The same host, with or without "www.". */
export const isSameSite = (from: URL, to: URL) => bareHost(from) === bareHost(to)
const bareHost = ({ hostname }: URL) => hostname.replace(/^www\./, '')

function decompress(response: IncomingMessage): Readable {
  if (!/gzip/i.test(response.headers['content-encoding'] ?? '')) return response
  // Like browsers, accept a gzip stream that is cut short
  return pipeline(response, createGunzip({ finishFlush: constants.Z_SYNC_FLUSH }), () => {})
}

const open = (url: URL, { headers, signal }: PublicRequest): Promise<IncomingMessage> =>
  new Promise((resolve, reject) => {
    const address = url.hostname.replace(/^\[|\]$/g, '')
    if (isIP(address) && !isPublicAddress(address)) throw notPublic(address)

    // Both throw for any other protocol
    const request = url.protocol === 'https:' ? httpsRequest : httpRequest
    const allHeaders = { ...DEFAULT_HEADERS, ...headersByName(headers) }
    // No agent: a pooled connection would bypass `lookupPublic`
    request(url, { headers: allHeaders, signal, lookup: lookupPublic, agent: false })
      .on('response', resolve)
      .on('error', reject)
      .end()
  })

/** Some hosts refuse a request without the first two, and some show a page's title only to previewers that they know. */
const DEFAULT_HEADERS = {
  accept: '*/*',
  'user-agent': 'Mozilla/5.0 (compatible; LinkPreview/1.0; like Twitterbot)',
  'accept-encoding': 'gzip',
}

const notPublic = (host: string) => new Error(`${host} is not on the open internet`)

const lookupPublic: LookupFunction = (hostname, options, callback) => {
  lookup(hostname, { ...options, all: true }, (error, addresses) => {
    const [first] = addresses ?? []
    if (error || !first) callback(error ?? notPublic(hostname), [])
    else if (!addresses.every(({ address }) => isPublicAddress(address))) callback(notPublic(hostname), [])
    else if (options.all) callback(null, addresses)
    else callback(null, first.address, first.family)
  })
}
