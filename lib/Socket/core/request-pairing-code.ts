import { randomBytes } from 'node:crypto'
import { USER_SERVER } from '../../Defaults/settings'
import type { AuthenticationCreds } from '../../Types/auth'
import { StatusError } from '../../Types/status-error'
import { aesEncryptCTR, derivePairingCodeKey } from '../../Utils/common/crypto'
import { abortableWait } from '../../Utils/common/waiting'
import { getCompanionPlatformId } from '../../Utils/connection/companion-reg-client-utils'
import { bytesToCrockford } from '../../Utils/connection/crockford'
import { assertNodeErrorFree } from '../../WABinary/generic-utils'
import { jidEncode, USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { emit } from '../emit'
import type { Connection } from './connection'
import { generateMessageTag, sendNode, waitForMessage } from './requests'

const CODE_LENGTH = 8
/** How long to wait for an error reply. If none comes and the request was written, the code counts as accepted. */
const ERROR_REPLY_MS = 5000

/** Starts pairing by code. Returns the code that the user types on the phone with this number. */
export async function requestPairingCode(
  connection: Connection,
  phoneNumber: string,
  customPairingCode?: string,
): Promise<string> {
  const { creds } = connection
  const pairingCode = customPairingCode ?? bytesToCrockford(randomBytes(5))
  if (pairingCode.length !== CODE_LENGTH) throw new Error('Custom pairing code must be exactly 8 chars')

  // The request goes out after the handshake, and the wait for an error reply must not begin before that
  await connection.handshake
  connection.ending.signal.throwIfAborted()
  if (creds.account) throw new StatusError('This device is linked already', { statusCode: 400 })

  const before = { me: creds.me, pairingCode: creds.pairingCode }
  const me = { id: jidEncode(phoneNumber, USER_SERVER), name: '~' }
  Object.assign(creds, { me, pairingCode })
  emit(connection, 'creds.update', creds)
  try {
    // Key derivation is slow. This rejects as soon as the socket ends, while the rollback below can still be saved
    const wrappedKey = await abortableWait<Uint8Array>(connection.ending.signal, undefined, (resolve, reject) => {
      generatePairingKey(creds, pairingCode).then(resolve, reject)
    })
    const id = generateMessageTag(connection)
    const [answer] = await Promise.all([
      waitForMessage(connection, id, ERROR_REPLY_MS),
      sendNode(connection, companionHello(connection, id, me.id, wrappedKey)),
    ])
    assertNodeErrorFree(answer)
  } catch (error) {
    // Roll back: `me` would name an account to which this device was never linked
    if (creds.me === me) emit(connection, 'creds.update', before)
    throw error
  }
  return pairingCode
}

const companionHello = (
  { creds: { noiseKey }, config: { browser } }: Connection,
  id: string,
  jid: string,
  wrappedKey: Uint8Array,
): BinaryNode => ({
  tag: 'iq',
  attrs: { to: USER_SERVER_JID, type: 'set', id, xmlns: 'md' },
  content: [
    {
      tag: 'link_code_companion_reg',
      attrs: { jid, stage: 'companion_hello', should_show_push_notification: 'true' },
      content: [
        { tag: 'link_code_pairing_wrapped_companion_ephemeral_pub', attrs: {}, content: wrappedKey },
        { tag: 'companion_server_auth_key_pub', attrs: {}, content: noiseKey.public },
        { tag: 'companion_platform_id', attrs: {}, content: getCompanionPlatformId(browser) },
        { tag: 'companion_platform_display', attrs: {}, content: `${browser[1]} (${browser[0]})` },
        { tag: 'link_code_pairing_nonce', attrs: {}, content: '0' },
      ],
    },
  ],
})

/**
 * Our ephemeral public key, wrapped with a key derived from the code: salt (32 bytes), CTR IV (16), ciphertext (32).
 */
export async function generatePairingKey(
  { pairingEphemeralKeyPair }: AuthenticationCreds,
  pairingCode: string,
): Promise<Uint8Array> {
  const salt = randomBytes(32)
  const iv = randomBytes(16)
  const key = await derivePairingCodeKey(pairingCode, salt)
  return Buffer.concat([salt, iv, aesEncryptCTR(pairingEphemeralKeyPair.public, key, iv)])
}
