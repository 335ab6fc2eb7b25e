import { proto } from '../../../ZIZidur'
import { TimeMs } from '../../Defaults/constants'
import type { AuthenticationCreds } from '../../Types/auth'
import { generateLoginNode, generateRegistrationNode } from '../../Utils/connection/validate-connection'
import { getBinaryNodeChild, getBinaryNodeChildBuffer } from '../../WABinary/generic-utils'
import { jidDecode } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { emit, reportErrors } from '../emit'
import { type Connection, nextEvent } from './connection'
import { startKeepAliveRequest, terminate, waitForSocketOpen, webSocketError } from './lifecycle'
import { digestKeyBundle, uploadPreKeysToServerIfRequired } from './pre-keys'
import { sendNode, sendPassiveIq, sendRawMessage } from './requests'

const { HandshakeMessage, ClientPayload } = proto

/** Runs the handshake when the transport is open. Its failure ends the socket. */
export function startSession(connection: Connection): void {
  connection.handshake = waitForSocketOpen(connection).then(() => validateConnection(connection))
  connection.handshake.catch(err => {
    if (connection.ending.signal.aborted) return
    connection.logger.error({ err }, 'error in validating connection')
    return terminate(connection, err)
  })
}

/** The Noise handshake: client hello, server hello, client finish with the login or registration payload. */
async function validateConnection(connection: Connection): Promise<void> {
  const { config, logger, creds, noise, ephemeralKeyPair } = connection
  const clientHello = { ephemeral: ephemeralKeyPair.public }
  logger.info({ browser: config.browser }, 'connected to WA')
  const answer = await awaitNextMessage(connection, HandshakeMessage.encode({ clientHello }).finish())
  const serverHello = HandshakeMessage.decode(answer)
  logger.trace('handshake recv from WA')

  const ownStatic = noise.processHandshake(serverHello, creds.noiseKey)
  // `creds.me` without `creds.account` may be the number for a pairing code that nobody has typed
  const me = creds.account && creds.me
  logger.info(me ? 'logging in...' : 'not logged in, attempting registration...')
  const payload = me ? generateLoginNode(me.id, config) : generateRegistrationNode(creds, config)
  const clientFinish = { static: ownStatic, payload: noise.encrypt(ClientPayload.encode(payload).finish()) }

  // Switch keys in the same tick as the send: the server's next frame already uses the transport keys
  const finishSent = sendRawMessage(connection, HandshakeMessage.encode({ clientFinish }).finish())
  noise.finishInit()
  await finishSent
  startKeepAliveRequest(connection)
}

/** Sends a handshake message and returns the server's reply. */
async function awaitNextMessage(connection: Connection, message: Uint8Array): Promise<Uint8Array> {
  const answer = nextEvent<Uint8Array>(connection, 'frame', connection.config.connectTimeoutMs)
  const sent = sendRawMessage(connection, message).catch(error => {
    throw webSocketError(error)
  })
  const [frame] = await Promise.all([answer, sent])
  return frame
}

/** Emits "connecting". For a linked account, starts buffering events until the offline queue has been delivered. */
export function announceConnecting(connection: Connection): void {
  const { creds, ev, ending } = connection
  if (ending.signal.aborted) return
  if (creds.account) ev.buffer()
  emit(connection, 'connection.update', {
    connection: 'connecting',
    receivedPendingNotifications: false,
    qr: undefined,
  })
}

/** "success": the service has accepted the login. */
export async function onSuccess(connection: Connection, node: BinaryNode): Promise<void> {
  const { logger, creds, ending } = connection
  updateServerTimeOffset(connection, node)
  await prepareForMessages(connection)
  if (ending.signal.aborted) return

  logger.info('opened connection to WA')
  clearTimeout(connection.qrTimer)
  const { lid } = node.attrs
  if (creds.me) emit(connection, 'creds.update', { me: { ...creds.me, lid } })
  emit(connection, 'connection.update', { connection: 'open' })
  void sendUnifiedSession(connection)
  if (lid && creds.me) await adoptOwnLid(connection, creds.me.id, lid)
}

/** Tops up pre-keys, goes active and checks the key bundle. Errors are only logged: the connection opens regardless. */
async function prepareForMessages(connection: Connection): Promise<void> {
  const { logger, ending } = connection
  const logFailure = (message: string) => (err: unknown) => {
    if (!ending.signal.aborted) logger.warn({ err }, message)
  }
  await uploadPreKeysToServerIfRequired(connection)
  await sendPassiveIq(connection, 'active').catch(logFailure('failed to send initial passive iq'))
  await digestKeyBundle(connection).catch(logFailure('failed to run digest after login'))
}

/** Stores our own PN-LID mapping and migrates our sessions from the PN to the LID. */
async function adoptOwnLid(connection: Connection, pn: string, lid: string): Promise<void> {
  const { config, signalRepository, logger, ending } = connection
  const { user = '', device = 0 } = jidDecode(pn) ?? {}
  const steps = [
    () => signalRepository.lidMapping.storeLIDPNMappings([{ lid, pn }]),
    () => config.auth.keys.set({ 'device-list': { [user]: [device.toString()] } }),
    () => signalRepository.migrateSession(pn, lid),
  ]
  try {
    for (const step of steps) {
      if (ending.signal.aborted) return
      await step()
    }
    logger.info({ myPN: pn, myLID: lid }, 'Own LID session created successfully')
  } catch (error) {
    logger.error({ error, lid }, 'Failed to create own LID session')
  }
}

/** The server has delivered the whole offline queue. */
export function onOfflineEnd(connection: Connection, node: BinaryNode): void {
  const { logger, creds, ev } = connection
  const count = Number(getBinaryNodeChild(node, 'offline')?.attrs.count ?? 0)
  logger.info(`handled ${count} offline messages/notifications`)
  if (creds.account) {
    reportErrors(connection, "delivering the offline queue's events", () => ev.flush())
    logger.trace('flushed events for initial buffer')
  }
  emit(connection, 'connection.update', { receivedPendingNotifications: true })
}

/** The server announces the offline queue, and delivers it in batches of the size that we request. */
export async function onOfflinePreview(connection: Connection, node: BinaryNode): Promise<void> {
  connection.logger.info({ preview: getBinaryNodeChild(node, 'offline_preview')?.attrs }, 'offline preview received')
  await sendNode(connection, { tag: 'ib', attrs: {}, content: [{ tag: 'offline_batch', attrs: { count: '100' } }] })
}

/** Saves the routing info that the next connection presents to the edge server. */
export function onEdgeRouting(connection: Connection, node: BinaryNode): void {
  const routingInfo = getBinaryNodeChildBuffer(getBinaryNodeChild(node, 'edge_routing'), 'routing_info')
  if (!routingInfo?.length) return
  connection.creds.routingInfo = routingInfo
  emit(connection, 'creds.update', connection.creds)
}

/** Merges an update into the live credentials, and sends a changed push name to the server. */
export function mergeCreds(connection: Connection, update: Partial<AuthenticationCreds>): void {
  const { creds, logger } = connection
  const name = update.me?.name
  if (name && name !== creds.me?.name) {
    logger.debug({ name }, 'updated pushName')
    sendNode(connection, { tag: 'presence', attrs: { name } }).catch(({ stack: trace }) =>
      logger.warn({ trace }, 'error in sending presence update on name change'),
    )
  }
  Object.assign(creds, update)
}

export function updateServerTimeOffset(connection: Connection, { attrs }: BinaryNode): void {
  const serverSeconds = Number(attrs.t)
  if (!(serverSeconds > 0)) return
  connection.serverTimeOffsetMs = serverSeconds * 1000 - Date.now()
  connection.logger.debug({ offset: connection.serverTimeOffsetMs }, 'calculated server time offset')
}

/** Sends session telemetry. The id is the server time in milliseconds since Monday 00:00 UTC. */
export async function sendUnifiedSession(connection: Connection): Promise<void> {
  if (!connection.ws.isOpen) return
  const id = (Date.now() + connection.serverTimeOffsetMs + 3 * TimeMs.Day) % TimeMs.Week
  try {
    await sendNode(connection, {
      tag: 'ib',
      attrs: {},
      content: [{ tag: 'unified_session', attrs: { id: id.toString() } }],
    })
  } catch (error) {
    connection.logger.debug({ error }, 'failed to send unified_session telemetry')
  }
}
