/** All heavy imports, in one module that the runtime loads lazily: at the first session start, not at boot. */
import https from 'node:https'
import pino from 'pino'

// As Node 20 has it. That of Node 18 would open a new connection for each picture
https.globalAgent = new https.Agent({ keepAlive: true, scheduling: 'lifo', timeout: 5000 })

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
  pino({ level: 'warn', serializers: { error: pino.stdSerializers.err } }, pino.destination({ dest: 2, sync: true }))

/** A PNG data URL, 320 pixels wide. The renderer rounds the width down, hence the fraction above it. */
export const renderQR = async (text: string): Promise<string> => {
  const { toDataURL } = await import('qrcode')
  return toDataURL(text, { width: 320.01, margin: 1 })
}

export type Engine = typeof import('./engine')
