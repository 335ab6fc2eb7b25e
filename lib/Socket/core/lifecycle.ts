import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { DisconnectReason } from '../../Types/connection'
import { StatusError } from '../../Types/status-error'
import { connectionClosed, promiseTimeout } from '../../Utils/common/timing'
import { abortableWait } from '../../Utils/common/waiting'
import { getCodeFromWSError, getErrorCodeFromStreamError } from '../../Utils/connection/disconnect-codes'
import { getAllBinaryNodeChildren } from '../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { emit, reportErrors } from '../emit'
import type { Connection, EndHandler } from './connection'
import { generateMessageTag, query, sendNode } from './requests'

/** How long a silent link has to answer a ping. */
const KEEP_ALIVE_GRACE_MS = 5000
/**
 * More data than this within the grace period shows that the link is alive and a long stanza is arriving; less may be a
 * proxy's pings. Over TLS, bytes are counted only once their record is complete, which has up to 16 kB.
 */
const LIVENESS_BYTES = 1000
const END_HANDLER_TIMEOUT_MS = 5000

/** Ends the socket. Idempotent: only the first call's error is emitted. */
export async function end(connection: Connection, error?: Error): Promise<void> {
  const { logger, ending, ws, ev, signalRepository, endHandlers } = connection
  const trace = error?.stack
  if (ending.signal.aborted) return logger.trace({ trace }, 'connection already closed')

  ending.abort(connectionClosed(error))
  clearTimeout(connection.qrTimer)
  logger.info({ trace }, error ? 'connection errored' : 'connection closed')

  // Keep the "error" listener: a late transport error without one would crash the process
  for (const name of ws.eventNames()) if (name !== 'error') ws.removeAllListeners(name)
  reportErrors(connection, 'closing the repository', () => signalRepository.close())
  await ws.close()
  // Let requests that have just settled emit their "creds.update" while listeners are still attached
  await yieldToEventLoop()
  for (const handler of endHandlers) await runEndHandler(connection, handler, error)

  reportErrors(connection, 'delivering the last events', () => ev.flush())
  emit(connection, 'connection.update', { connection: 'close', lastDisconnect: { error, date: new Date() } })
  ev.removeAllListeners('connection.update')
  ev.destroy()
}

/** Ends the socket without the closing handshake, which would only time out on a dead link. */
export function terminate(connection: Connection, error: Error): Promise<void> {
  connection.ws.terminate()
  return end(connection, error)
}

/** Unlinks this device and ends the socket. Deleting the credentials is left to the caller. */
export async function logout(connection: Connection, message?: string): Promise<void> {
  const jid = connection.creds.me?.id
  if (jid) {
    await sendNode(connection, {
      tag: 'iq',
      attrs: { to: USER_SERVER_JID, type: 'set', id: generateMessageTag(connection), xmlns: 'md' },
      content: [{ tag: 'remove-companion-device', attrs: { jid, reason: 'user_initiated' } }],
    })
  }
  void end(connection, new StatusError(message || 'Intentional Logout', { statusCode: DisconnectReason.loggedOut }))
}

async function runEndHandler({ logger }: Connection, handler: EndHandler, error: Error | undefined): Promise<void> {
  try {
    await promiseTimeout(END_HANDLER_TIMEOUT_MS, (resolve, reject) => {
      Promise.resolve(handler(error)).then(resolve, reject)
    })
  } catch (err) {
    logger.error({ err }, 'error in socket end handler')
  }
}

/** Wraps a transport error: upgrade refused with an HTTP status, host unreachable, or connection broken. */
export const webSocketError = (error: Error): StatusError =>
  new StatusError(`WebSocket Error (${error.message})`, { statusCode: getCodeFromWSError(error), data: error })

/** The error for a "stream:error" stanza. */
export function streamError({ logger }: Connection, node: BinaryNode): StatusError {
  const reasonNode = getAllBinaryNodeChildren(node)[0]
  logger.error({ reasonNode, fullErrorNode: node }, 'stream errored out')
  const { reason, statusCode } = getErrorCodeFromStreamError(node)
  return new StatusError(`Stream Errored (${reason})`, { statusCode, data: reasonNode ?? node })
}

/** The error for a "failure" stanza, with which the server refuses the login. */
export const loginFailure = ({ attrs }: BinaryNode): StatusError =>
  new StatusError('Connection Failure', { statusCode: Number(attrs.reason) || 500, data: attrs })

export function startKeepAliveRequest(connection: Connection): void {
  const { signal } = connection.ending
  if (signal.aborted) return
  const timer = setInterval(() => void keepAlive(connection), connection.config.keepAliveIntervalMs)
  signal.addEventListener('abort', () => clearInterval(timer))
}

/**
 * Sends a ping. A link that was silent for a whole interval counts as dead only if nothing arrives within the grace
 * period either: while Android suspends the process, no ping is sent and received data stays unread.
 */
async function keepAlive(connection: Connection): Promise<void> {
  const { ws, config, logger, ending, lastReceived } = connection
  if (!ws.isOpen) return logger.warn('keep alive called when WS not open')

  const { bytesRead } = ws
  const silence = Date.now() - lastReceived
  // Negative after the clock was set back
  const isSilent = silence < 0 || silence > config.keepAliveIntervalMs
  const ping: BinaryNode = {
    tag: 'iq',
    attrs: { id: generateMessageTag(connection), to: USER_SERVER_JID, type: 'get', xmlns: 'w:p' },
    content: [{ tag: 'ping', attrs: {} }],
  }
  try {
    await query(connection, ping, isSilent ? KEEP_ALIVE_GRACE_MS : undefined)
  } catch (error) {
    if (ending.signal.aborted) return
    logger.error({ trace: (error as Error).stack }, 'error in sending keep alive')
    const isReceiving = connection.lastReceived !== lastReceived || ws.bytesRead - bytesRead > LIVENESS_BYTES
    if (!isSilent || isReceiving) return
    await terminate(connection, new StatusError('Connection was lost', { statusCode: DisconnectReason.connectionLost }))
  }
}

/** Resolves when the transport is open. Rejects with the transport's error, or else with "Connection Closed". */
export async function waitForSocketOpen(connection: Connection): Promise<void> {
  const { ws } = connection
  if (ws.isOpen) return
  if (!ws.isConnecting) throw connectionClosed()
  await abortableWait<void>(connection.ending.signal, undefined, (resolve, reject) => {
    const onError = (error: Error) => reject(webSocketError(error))
    // Prepended: the socket's own error listener ends the socket, which would reject this wait with another error
    ws.prependListener('error', onError).on('open', resolve)
    return () => ws.off('error', onError).off('open', resolve)
  })
}
