import { DEFAULT_VERSION } from '../../Defaults/constants'
import { settings } from '../../Defaults/settings'
import type { VersionTriple } from '../../Types/config'
import { StatusError } from '../../Types/status-error'

export interface VersionProbe {
  version: VersionTriple
  /** True only when the version was fetched by this call. */
  isLatest: boolean
  error?: unknown
}

const PROBE_TIMEOUT_MS = 5000

/** Fetches the client version to present to the service. Never rejects: it falls back to the built-in version. */
export async function fetchLatestZodadezVersion(
  options: Pick<RequestInit, 'dispatcher' | 'headers'> = {},
): Promise<VersionProbe> {
  if (!settings.versionUrl) return { version: DEFAULT_VERSION, isLatest: false }
  try {
    const source = await fetchText('latest Zodadez version', settings.versionUrl, options)
    return { version: publishedVersion(source), isLatest: true }
  } catch (error) {
    return { version: DEFAULT_VERSION, isLatest: false, error }
  }
}

/** The published file has the version on its seventh line. One older than the built-in version is stale. */
function publishedVersion(source: string): VersionTriple {
  const [, ...numbers] = source.split('\n')[6]?.match(/const version = \[(\d+),\s*(\d+),\s*(\d+)\]/) ?? []
  if (!numbers.length) throw new Error('Could not parse version from Defaults/index.ts')

  const version = numbers.map(Number) as VersionTriple
  const firstDifference = version.map((number, place) => number - DEFAULT_VERSION[place]!).find(Boolean) ?? 0
  if (firstDifference < 0) throw new Error(`The published version ${version.join('.')} is older than the built-in one`)
  return version
}

const BROWSER_HEADERS = {
  'sec-fetch-site': 'none',
  'user-agent': 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/131.0.0.0 Safari/537.36',
}

/** Fetches the version of the service's own web client from its service worker script. Never rejects. */
export async function fetchLatestWaWebVersion(options: Omit<RequestInit, 'signal'> = {}): Promise<VersionProbe> {
  try {
    const headers = new Headers(BROWSER_HEADERS)
    new Headers(options.headers).forEach((value, name) => {
      headers.set(name, value)
    })
    const script = await fetchText('sw.js', `${settings.origin}/sw.js`, { ...options, headers })
    const revision = script.match(/\\?"client_revision\\?":\s*(\d+)/)?.[1]
    if (revision) return { version: [2, 3000, Number(revision)], isLatest: true }
    throw new Error('Could not find client revision in the fetched content')
  } catch (error) {
    return { version: DEFAULT_VERSION, isLatest: false, error }
  }
}

async function fetchText(what: string, url: string, options: RequestInit): Promise<string> {
  const response = await fetch(url, { ...options, method: 'GET', signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) })
  if (!response.ok)
    throw new StatusError(`Failed to fetch ${what}: ${response.statusText}`, { statusCode: response.status })
  return response.text()
}
