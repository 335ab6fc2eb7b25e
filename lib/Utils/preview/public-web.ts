import { lookup } from 'node:dns'
import { request as httpRequest, type IncomingMessage } from 'node:http'
import { request as httpsRequest } from 'node:https'
import { isIP, type LookupFunction } from 'node:net'
import type { HttpHeaders } from '../../Types/http'
import { headersByName } from '../common/http-headers'
import { redirectTarget } from '../media/http-download'
import { isPublicAddress } from './public-address'

interface PublicRequest {
  headers?: HttpHeaders
  signal: AbortSignal
}

interface Reader<T> {
  read(body: IncomingMessage, contentType: string): Promise<T>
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
    const target = redirectTarget(head.location, url, redirects)
    if (!mayFollow(url, target)) throw new Error(`Refused a redirect to ${target.host}`)
    return fetchPublic(target, { ...request, read, mayFollow }, redirects + 1)
  }
  if (statusCode !== 200) {
    response.destroy()
    return undefined
  }
  try {
    return { url, content: await read(response, head['content-type'] ?? '') }
  } finally {
    response.destroy()
  }
}

const open = (url: URL, { headers, signal }: PublicRequest): Promise<IncomingMessage> =>
  new Promise((resolve, reject) => {
    const address = url.hostname.replace(/^\[|\]$/g, '')
    if (isIP(address) && !isPublicAddress(address)) throw notPublic(address)

    // Both throw for any other protocol
    const request = url.protocol === 'https:' ? httpsRequest : httpRequest
    const allHeaders = { ...PLAIN_REQUEST, ...headersByName(headers) }
    // No agent: a pooled connection would bypass `lookupPublic`
    request(url, { headers: allHeaders, signal, lookup: lookupPublic, agent: false })
      .on('response', resolve)
      .on('error', reject)
      .end()
  })

/** Some hosts refuse a request without a User-Agent. */
const PLAIN_REQUEST = { 'user-agent': 'Mozilla/5.0 (compatible; LinkPreview/1.0)', 'accept-encoding': 'identity' }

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
