import { DisconnectReason } from '../../Types/connection'
import { StatusError } from '../../Types/status-error'
import { toBase64 } from '../../Utils/common/base64'
import { buildPairingQRData } from '../../Utils/connection/companion-reg-client-utils'
import { configureSuccessfulPairing } from '../../Utils/connection/validate-connection'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { emit } from '../emit'
import type { Connection } from './connection'
import { end } from './lifecycle'
import { sendNode } from './requests'
import { sendUnifiedSession, updateServerTimeOffset } from './session-open'

/** How long each QR code is shown, unless `qrTimeout` is set. */
const FIRST_QR_MS = 60_000
const NEXT_QR_MS = 20_000

/** "pair-device": the server sends a list of refs. Each is emitted as a QR code in turn, until the phone scans one. */
export async function onPairDevice(connection: Connection, stanza: BinaryNode): Promise<void> {
  await sendNode(connection, { tag: 'iq', attrs: { to: USER_SERVER_JID, type: 'result', id: stanza.attrs.id } })
  clearTimeout(connection.qrTimer)
  const refs = getBinaryNodeChildren(getBinaryNodeChild(stanza, 'pair-device'), 'ref')
  showQrTexts(connection, refs.map(textOf), connection.config.qrTimeout ?? FIRST_QR_MS)
}

function showQrTexts(connection: Connection, [ref, ...later]: string[], lifetimeMs: number): void {
  const { ws, creds, config } = connection
  if (!ws.isOpen) return
  if (ref === undefined) {
    const { timedOut: statusCode } = DisconnectReason
    void end(connection, new StatusError('QR refs attempts ended', { statusCode }))
    return
  }
  const nextLifetimeMs = config.qrTimeout ?? NEXT_QR_MS
  connection.qrTimer = setTimeout(() => showQrTexts(connection, later, nextLifetimeMs), lifetimeMs)

  const noiseKey = toBase64(creds.noiseKey.public)
  const identityKey = toBase64(creds.signedIdentityKey.public)
  const qr = buildPairingQRData(ref, noiseKey, identityKey, creds.advSecretKey, config.browser)
  emit(connection, 'connection.update', { qr })
}

const textOf = ({ content }: BinaryNode) =>
  content instanceof Uint8Array ? Buffer.from(content).toString() : String(content ?? '')

/** "pair-success": the phone has linked this device. The service then asks for a restart, to log in as the device. */
export async function onPairSuccess(connection: Connection, stanza: BinaryNode): Promise<void> {
  const { logger, creds } = connection
  logger.debug('pair success recv')
  clearTimeout(connection.qrTimer)
  try {
    updateServerTimeOffset(connection, stanza)
    const { reply, creds: update } = configureSuccessfulPairing(stanza, creds)
    logger.info(
      { me: update.me, platform: update.platform },
      'pairing configured successfully, expect to restart the connection...',
    )
    // Emitted before the reply is sent, so that saving starts first: once the server has the reply, this device exists
    emit(connection, 'creds.update', update)
    emit(connection, 'connection.update', { isNewLogin: true, qr: undefined })
    await sendNode(connection, reply)
    void sendUnifiedSession(connection)
  } catch (error) {
    logger.info({ trace: (error as Error).stack }, 'error in pairing')
    void end(connection, error as Error)
  }
}
