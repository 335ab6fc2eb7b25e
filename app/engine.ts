/** All heavy imports, in one module that the runtime loads lazily: at the first session start, not at boot. */
import { ADDRCONFIG, getDefaultResultOrder, setDefaultResultOrder } from 'node:dns'
import { lookup } from 'node:dns/promises'
import { writeSync } from 'node:fs'
import https from 'node:https'
import pino from 'pino'
import { settings } from '../lib'

// Node 18's own would open a new connection for each picture. An idle one ends before the session reconnects: if the
// network has changed, it is dead, and a picture sent into it would hold up the others
https.globalAgent = new https.Agent({ keepAlive: true, scheduling: 'lifo', timeout: 4000 })

export {
  Browsers,
  DisconnectReason,
  fetchLatestZodadezVersion,
  generateMessageIDV2,
  getBinaryNodeChild,
  getBinaryNodeChildren,
  makeWASocket,
  statusCodeOf,
  USER_SERVER_JID,
  useMultiFileAuthState,
} from '../lib'

/** Standard output may be the shell's channel, so the engine's log goes to standard error. */
export const makeEngineLogger = () =>
  pino({ level: 'warn', serializers: { error: pino.stdSerializers.err } }, { write: writeToStandardError })

const writeToStandardError = (line: string) => {
  try {
    writeSync(2, line)
  } catch {
    // The disk is full or the terminal closed. pino's own destination would keep the line, and fail at each later one
  }
}

/** A PNG data URL, 320 pixels wide. The renderer rounds the width down, hence the fraction above it. */
export const renderQR = async (text: string): Promise<string> => {
  const { toDataURL } = await import('qrcode')
  return toDataURL(text, { width: 320.01, margin: 1 })
}

/**
 * Node 18 tries only the first address of a host, and on many a home network IPv6 leads nowhere. So IPv4 comes first,
 * unless the phone has none or has just failed to reach the service that way. For each start, since networks change.
 */
export const orderAddresses = async (hasFailed: boolean): Promise<void> => {
  if (!process.version.startsWith('v18.')) return
  const { hostname } = new URL(settings.chatUrl)
  const hasIPv4 = await lookup(hostname, { family: 4, hints: ADDRCONFIG }).then(Boolean, () => false)
  const isDeadEnd = hasFailed && getDefaultResultOrder() === 'ipv4first'
  setDefaultResultOrder(hasIPv4 && !isDeadEnd ? 'ipv4first' : 'verbatim')
}

export type Engine = typeof import('./engine')
