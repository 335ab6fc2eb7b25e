import { setMaxListeners } from 'node:events'
import { NOISE_WA_HEADER, PROCESSABLE_HISTORY_TYPES } from '../../Defaults/constants'
import type { SocketConfig } from '../../Types/config'
import { DisconnectReason } from '../../Types/connection'
import { StatusError } from '../../Types/status-error'
import { Curve } from '../../Utils/common/crypto'
import { generateMdTagPrefix } from '../../Utils/common/identifiers'
import { makeNoiseHandler } from '../../Utils/connection/noise-handler'
import { addTransactionCapability } from '../../Utils/keys/key-store'
import { makeEventBuffer } from '../../Utils/records/event-buffer'
import type { BinaryNode } from '../../WABinary/types'
import { WebSocketClient } from '../Client'
import type { Connection } from './connection'
import { end, loginFailure, streamError, terminate, webSocketError } from './lifecycle'
import { onPairDevice, onPairSuccess } from './pairing'
import { pnFromLIDUSync } from './queries'
import { onMessageReceived } from './routing'
import {
  announceConnecting,
  mergeCreds,
  onEdgeRouting,
  onOfflineEnd,
  onOfflinePreview,
  onSuccess,
  startSession,
} from './session-open'

/** Creates the connection state and starts connecting. Emits nothing before the next tick. */
export function openConnection(config: SocketConfig): Connection {
  const { logger, auth, transactionOpts } = config
  const { creds } = auth
  // The phone may have refused the code, or the link broken before "pair-success": the caller needs another code
  if (!creds.account) creds.registered = false
  warnOfOptions(config)
  const url = endpointUrl(config)

  const ending = new AbortController()
  setMaxListeners(0, ending.signal)
  const keys = addTransactionCapability(auth.keys, logger, transactionOpts, ending.signal)
  const ephemeralKeyPair = Curve.generateKeyPair()
  const connection: Connection = {
    config,
    logger,
    creds,
    keys,
    signalRepository: config.makeSignalRepository({ creds, keys }, logger, pns => pnFromLIDUSync(connection, pns)),
    ws: new WebSocketClient(url, config),
    ev: makeEventBuffer(logger),
    noise: makeNoiseHandler({
      keyPair: ephemeralKeyPair,
      NOISE_HEADER: NOISE_WA_HEADER,
      logger,
      routingInfo: creds.routingInfo,
    }),
    ephemeralKeyPair,
    ending,
    endHandlers: [],
    requestIds: { prefix: generateMdTagPrefix(), next: 1 },
    onUnexpectedError: (err, context) => logger.error({ err }, `unexpected error in '${context}'`),
    handshake: Promise.resolve(),
    reading: Promise.resolve(),
    unreadBytes: 0,
    lastReceived: Date.now(),
    serverTimeOffsetMs: 0,
    qrTimer: undefined,
    preKeyUpload: undefined,
  }
  connection.ws.connect()
  listen(connection)
  return connection
}

/** Registers the core's transport, stanza and event listeners, and starts the handshake. */
function listen(connection: Connection): void {
  const { ws, ev } = connection
  const endWith = (message: string, statusCode: number) => end(connection, new StatusError(message, { statusCode }))
  const { connectionClosed, multideviceMismatch } = DisconnectReason

  ws.on('message', (data: Buffer) => onMessageReceived(connection, data))
  ws.on('error', (error: Error) => terminate(connection, webSocketError(error)))
  // The reason for the close may be in a stanza that is still being decoded
  ws.on('close', () => connection.reading.then(() => endWith('Connection Terminated', connectionClosed)))
  startSession(connection)

  const stanzas: Record<string, (node: BinaryNode) => void | Promise<void>> = {
    'CB:xmlstreamend': () => endWith('Connection Terminated by Server', connectionClosed),
    'CB:iq,type:set,pair-device': node => onPairDevice(connection, node),
    'CB:iq,,pair-success': node => onPairSuccess(connection, node),
    'CB:success': node => onSuccess(connection, node),
    'CB:stream:error': node => end(connection, streamError(connection, node)),
    'CB:failure': node => end(connection, loginFailure(node)),
    'CB:ib,,downgrade_webclient': () => endWith('Multi-device beta not joined', multideviceMismatch),
    'CB:ib,,offline_preview': node => onOfflinePreview(connection, node),
    'CB:ib,,edge_routing': node => onEdgeRouting(connection, node),
    'CB:ib,,offline': node => onOfflineEnd(connection, node),
  }
  for (const [key, listener] of Object.entries(stanzas)) ws.on(key, listener)

  // Registered first, so that listeners that save the credentials find them merged
  ev.on('creds.update', update => mergeCreds(connection, update))
  // After the caller has added its listeners, before anything from the network
  process.nextTick(announceConnecting, connection)
}

function endpointUrl({ waWebSocketUrl, mobile, auth }: SocketConfig): URL {
  const url = new URL(waWebSocketUrl)
  if (mobile || url.protocol === 'tcp:') {
    throw new StatusError('Mobile API is not supported anymore', { statusCode: DisconnectReason.loggedOut })
  }
  const { routingInfo } = auth.creds
  if (url.protocol === 'wss:' && routingInfo) {
    url.searchParams.append('ED', Buffer.from(routingInfo).toString('base64url'))
  }
  return url
}

/** The typos ("opttion", "INSTABILIY") stay: callers may match on these texts. */
function warnOfOptions({ logger, printQRInTerminal, shouldSyncHistoryMessage }: SocketConfig): void {
  if (printQRInTerminal) {
    logger.warn(
      {},
      '\u26a0\ufe0f The printQRInTerminal option has been deprecated. You will no longer receive QR codes in the terminal ' +
        'automatically. Please listen to the connection.update event yourself and handle the QR your way. You can ' +
        'remove this message by removing this opttion. This message will be removed in a future version.',
    )
  }
  const isWanted = PROCESSABLE_HISTORY_TYPES.map(syncType => shouldSyncHistoryMessage({ syncType }))
  if (!isWanted.some(Boolean)) {
    logger.warn(
      '\u26a0\ufe0f DANGER: DISABLING ALL SYNC BY shouldSyncHistoryMsg PREVENTS ZODADEZ FROM ACCESSING INITIAL LID MAPPINGS, ' +
        'LEADING TO INSTABILIY AND SESSION ERRORS',
    )
  }
}
