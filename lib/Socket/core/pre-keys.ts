import { INITIAL_PREKEY_COUNT, MIN_PREKEY_COUNT, UPLOAD_TIMEOUT } from '../../Defaults/constants'
import { DisconnectReason } from '../../Types/connection'
import { StatusError } from '../../Types/status-error'
import { signedKeyPair } from '../../Utils/common/crypto'
import { abortableWait, pause } from '../../Utils/common/waiting'
import { getNextPreKeysNode, xmppSignedPreKey } from '../../Utils/keys/signal'
import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { emit } from '../emit'
import type { Connection } from './connection'
import { generateMessageTag, query } from './requests'

// A peer starts a session by fetching this device's key bundle, which uses up a one-time pre-key. These functions
// replenish the server's stock and keep the private keys in the key store.

const MAX_UPLOAD_RETRIES = 3

/** An "encrypt" IQ. The explicit timeout makes it reject when no reply comes. */
const queryEncrypt = (connection: Connection, type: 'get' | 'set', content: BinaryNode) => {
  const attrs = { to: USER_SERVER_JID, type, xmlns: 'encrypt' }
  return query(connection, { tag: 'iq', attrs, content: [content] }, UPLOAD_TIMEOUT)
}

export async function getAvailablePreKeysOnServer(connection: Connection): Promise<number> {
  const request: BinaryNode = {
    tag: 'iq',
    attrs: { id: generateMessageTag(connection), xmlns: 'encrypt', type: 'get', to: USER_SERVER_JID },
    content: [{ tag: 'count', attrs: {} }],
  }
  const count = getBinaryNodeChild(await query(connection, request, UPLOAD_TIMEOUT), 'count')
  if (!count) throw new Error('the service did not say how many pre-keys it holds')
  return Number(count.attrs.value)
}

/** Uploads fresh pre-keys, retrying with backoff. Rejects after 30 s, although a late attempt may still succeed. */
export async function uploadPreKeys(connection: Connection, count = MIN_PREKEY_COUNT): Promise<void> {
  if (connection.preKeyUpload) {
    connection.logger.debug('Pre-key upload already in progress, waiting for completion')
    return connection.preKeyUpload
  }
  connection.preKeyUpload = abortableWait<void>(connection.ending.signal, undefined, (resolve, reject) => {
    const { timedOut: statusCode } = DisconnectReason
    const timer = setTimeout(reject, UPLOAD_TIMEOUT, new StatusError('Pre-key upload timeout', { statusCode }))
    uploadWithRetries(connection, count).then(resolve, reject)
    return () => clearTimeout(timer)
  }).finally(() => {
    connection.preKeyUpload = undefined
  })
  return connection.preKeyUpload
}

async function uploadWithRetries(connection: Connection, count: number): Promise<void> {
  const { logger, ending } = connection
  for (let retryCount = 0; ; retryCount++) {
    logger.info({ count, retryCount }, 'uploading pre-keys')
    const request = await preparePreKeyUpload(connection, count)
    try {
      await query(connection, request, UPLOAD_TIMEOUT)
      return logger.info({ count }, 'uploaded pre-keys successfully')
    } catch (error) {
      logger.error({ uploadError: String(error), count }, 'Failed to upload pre-keys to server')
      if (retryCount === MAX_UPLOAD_RETRIES) throw error

      const delayMs = Math.min(1000 * 2 ** retryCount, 10_000)
      logger.info(`Retrying pre-key upload in ${delayMs}ms`)
      if (!(await pause(delayMs, ending.signal))) throw error
    }
  }
}

/** Apart from outgoing messages, which on a full storage would wait for the retries of the commit. */
export const PRE_KEY_TRANSACTION = 'pre-keys'

/** Stores the next pre-keys and returns the IQ that uploads them. */
function preparePreKeyUpload(connection: Connection, count: number): Promise<BinaryNode> {
  const { creds, keys, logger, ending } = connection
  return keys.transaction(async () => {
    logger.debug({ requestedCount: count }, 'generating pre-keys with requested count')
    const { update, node } = await getNextPreKeysNode({ creds, keys }, count)
    // The next socket takes its ids from the saved credentials: storing these now could overwrite keys it has uploaded
    ending.signal.throwIfAborted()
    emit(connection, 'creds.update', update)
    return node
  }, PRE_KEY_TRANSACTION)
}

/** Is the newest pre-key still in the store? Its absence means that the store has lost keys that peers may use. */
export async function verifyCurrentPreKeyExists({
  creds,
  keys,
}: Connection): Promise<{ exists: boolean; currentPreKeyId: number }> {
  const currentPreKeyId = creds.nextPreKeyId - 1
  if (currentPreKeyId <= 0) return { exists: false, currentPreKeyId: 0 }
  const id = currentPreKeyId.toString()
  return { exists: Boolean((await keys.get('pre-key', [id]))[id]), currentPreKeyId }
}

/** Tops up the pre-keys at login. Errors are only logged: the connection opens regardless. */
export async function uploadPreKeysToServerIfRequired(connection: Connection): Promise<void> {
  const { logger } = connection
  try {
    const onServer = await getAvailablePreKeysOnServer(connection)
    const batch = onServer === 0 ? INITIAL_PREKEY_COUNT : MIN_PREKEY_COUNT
    const { exists, currentPreKeyId } = await verifyCurrentPreKeyExists(connection)
    logger.info(`${onServer} pre-keys found on server`)
    logger.info(`Current prekey ID: ${currentPreKeyId}, exists in storage: ${exists}`)

    const reasons: string[] = []
    if (onServer <= batch) reasons.push(`server count low (${onServer})`)
    if (!exists && currentPreKeyId > 0) reasons.push(`current prekey ${currentPreKeyId} missing from storage`)
    if (!reasons.length) {
      return logger.info(`PreKey validation passed - Server: ${onServer}, Current prekey ${currentPreKeyId} exists`)
    }
    logger.info(`Uploading PreKeys due to: ${reasons.join(', ')}`)
    await uploadPreKeys(connection, batch)
  } catch (error) {
    logger.error({ error }, 'Failed to check/upload pre-keys during initialization')
  }
}

/** Checks that the server holds this device's key bundle; if not, uploads pre-keys and throws. */
export async function digestKeyBundle(connection: Connection): Promise<void> {
  const reply = await queryEncrypt(connection, 'get', { tag: 'digest', attrs: {} })
  if (getBinaryNodeChild(reply, 'digest')) return
  await uploadPreKeys(connection)
  throw new Error('encrypt/get digest returned no digest node')
}

/** Replaces the signed pre-key once the server has accepted the new one. */
export async function rotateSignedPreKey(connection: Connection): Promise<void> {
  const { creds } = connection
  const signedPreKey = signedKeyPair(creds.signedIdentityKey, (creds.signedPreKey?.keyId || 0) + 1)
  await queryEncrypt(connection, 'set', { tag: 'rotate', attrs: {}, content: [xmppSignedPreKey(signedPreKey)] })
  emit(connection, 'creds.update', { signedPreKey })
}
