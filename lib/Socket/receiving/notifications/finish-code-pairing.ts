import { randomBytes } from 'node:crypto'
import type { AuthenticationCreds } from '../../../Types/auth'
import { StatusError } from '../../../Types/status-error'
import { aesDecryptCTR, aesEncryptGCM, Curve, derivePairingCodeKey, hkdf } from '../../../Utils/common/crypto'
import { getBinaryNodeChild, getBinaryNodeChildBuffer } from '../../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../../WABinary/jid-utils'
import type { BinaryNode } from '../../../WABinary/types'
import { emit } from '../../emit'
import { queryAnswered } from '../../query-answered'
import type { ReceivingState } from '../state'

/** The phone's step of pairing by code. Ignored unless this device has requested a code and is not linked yet. */
export async function onPairingCode(receiving: ReceivingState, node: BinaryNode): Promise<undefined> {
  const { account, pairingCode } = receiving.inner.authState.creds
  const registration = getBinaryNodeChild(node, 'link_code_companion_reg')
  if (pairingCode && !account) await finishPairing(receiving, registration, pairingCode)
  else receiving.config.logger.warn('ignored a pairing by code that nobody asked for')
}

/**
 * The code was typed on the phone. Derives the ADV secret, with which the phone will authenticate this device's
 * identity, and sends "companion_finish". Then "pair-success" follows, as after a QR scan.
 */
async function finishPairing(
  { inner }: ReceivingState,
  registration: BinaryNode | undefined,
  pairingCode: string,
): Promise<void> {
  const { creds } = inner.authState
  const { pairingEphemeralKeyPair: ephemeral, signedIdentityKey: identity } = creds
  const bytesOf = (child: string) => getBinaryNodeChildBuffer(registration, child)
  const ref = toRequiredBuffer(bytesOf('link_code_pairing_ref'))
  const phoneIdentity = toRequiredBuffer(bytesOf('primary_identity_pub'), 32)
  const wrappedKey = toRequiredBuffer(bytesOf('link_code_pairing_wrapped_primary_ephemeral_pub'), 80)

  const sharedKey = Curve.sharedKey(ephemeral.private, await decipherLinkPublicKey(wrappedKey, pairingCode))
  const sharedIdentityKey = Curve.sharedKey(identity.private, phoneIdentity)
  const nonce = randomBytes(32)
  const secret = hkdf(Buffer.concat([sharedKey, sharedIdentityKey, nonce]), 32, { info: 'adv_secret' })
  // Set before the request: "pair-success" may arrive before its reply
  creds.advSecretKey = secret.toString('base64')

  const bundle = wrapKeyBundle(sharedKey, [identity.public, phoneIdentity, nonce])
  await queryAnswered(inner, companionFinish(creds, inner.generateMessageTag(), ref, bundle))
  creds.registered = true
  emit(inner, 'creds.update', creds)
}

function toRequiredBuffer(bytes: Uint8Array | undefined, length = bytes?.length): Uint8Array {
  if (!bytes || bytes.length !== length) throw new StatusError('Invalid buffer', { statusCode: 400 })
  return bytes
}

/** Unwraps the phone's ephemeral public key: salt (32 bytes), CTR IV (16), ciphertext (32). */
async function decipherLinkPublicKey(wrapped: Uint8Array, pairingCode: string): Promise<Uint8Array> {
  const key = await derivePairingCodeKey(pairingCode, wrapped.subarray(0, 32))
  return aesDecryptCTR(wrapped.subarray(48), key, wrapped.subarray(32, 48))
}

/** Salt (32 bytes), IV (12), ciphertext with its tag. */
function wrapKeyBundle(sharedKey: Uint8Array, content: Uint8Array[]): Uint8Array {
  const salt = randomBytes(32)
  const iv = randomBytes(12)
  const key = hkdf(sharedKey, 32, { salt, info: 'link_code_pairing_key_bundle_encryption_key' })
  return Buffer.concat([salt, iv, aesEncryptGCM(Buffer.concat(content), key, iv, Buffer.alloc(0))])
}

const companionFinish = (
  { me, signedIdentityKey }: AuthenticationCreds,
  id: string,
  ref: Uint8Array,
  wrappedBundle: Uint8Array,
): BinaryNode => ({
  tag: 'iq',
  attrs: { to: USER_SERVER_JID, type: 'set', id, xmlns: 'md' },
  content: [
    {
      tag: 'link_code_companion_reg',
      attrs: { jid: me?.id, stage: 'companion_finish' },
      content: [
        { tag: 'link_code_pairing_wrapped_key_bundle', attrs: {}, content: wrappedBundle },
        { tag: 'companion_identity_public', attrs: {}, content: signedIdentityKey.public },
        { tag: 'link_code_pairing_ref', attrs: {}, content: ref },
      ],
    },
  ],
})
