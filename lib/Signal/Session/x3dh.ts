import type { CurveKeyPair } from '../../Types/auth'
import type { E2ESession } from '../../Types/signal'
import { Curve, generateSignalPubKey } from '../../Utils/common/crypto'
import type { PreKeyMessage } from './messages'
import { deriveRootAndChain, equalBytes, type Session, sendingRatchetStep } from './ratchet'

/** X3DH as the initiator: starts a session from a device's key bundle. */
export function initiateSession(identity: CurveKeyPair, peer: E2ESession): Session {
  const { identityKey, signedPreKey, preKey } = peer
  if (!Curve.verify(identityKey, generateSignalPubKey(signedPreKey.publicKey), signedPreKey.signature)) {
    throw new Error('Invalid signature on device key')
  }
  const base = Curve.generateKeyPair()
  const { rootKey } = deriveInitialKeys([
    Curve.sharedKey(identity.private, signedPreKey.publicKey),
    Curve.sharedKey(base.private, identityKey),
    Curve.sharedKey(base.private, signedPreKey.publicKey),
    ...(preKey ? [Curve.sharedKey(base.private, preKey.publicKey)] : []),
  ])
  return {
    identityKey: generateSignalPubKey(identityKey),
    registrationId: peer.registrationId,
    baseKey: generateSignalPubKey(base.public),
    pending: { signedPreKeyId: signedPreKey.keyId, preKeyId: preKey?.keyId },
    // The signed pre-key is the peer's first ratchet key
    ...sendingRatchetStep(rootKey, signedPreKey.publicKey),
    previousCounter: 0,
    receiving: [],
  }
}

/** X3DH as the responder: builds the session from a pre-key message and our keys that it names. */
export function acceptSession(
  { identityKey, baseKey, registrationId }: PreKeyMessage,
  identity: CurveKeyPair,
  signedPreKey: CurveKeyPair,
  preKey?: CurveKeyPair,
): Session {
  const { rootKey, chain } = deriveInitialKeys([
    Curve.sharedKey(signedPreKey.private, identityKey),
    Curve.sharedKey(identity.private, baseKey),
    Curve.sharedKey(signedPreKey.private, baseKey),
    ...(preKey ? [Curve.sharedKey(preKey.private, baseKey)] : []),
  ])
  return {
    identityKey,
    registrationId,
    baseKey,
    rootKey,
    ratchetKeyPair: signedPreKey,
    sending: chain,
    previousCounter: 0,
    receiving: [],
  }
}

/** No secret: the comparison below comes out the same with any private key. */
const PROBE_KEY = Buffer.alloc(32, 1)

/**
 * No MAC covers the base key, and X25519 ignores its top bit and any low-order point added to it. A replay with such an
 * equivalent key must still find its existing session, so base keys are compared by the shared secret they yield.
 */
export const isSameBaseKey = (one: Uint8Array, other: Uint8Array): boolean =>
  equalBytes(one, other) || equalBytes(Curve.sharedKey(PROBE_KEY, one), Curve.sharedKey(PROBE_KEY, other))

const deriveInitialKeys = (secrets: Uint8Array[]) =>
  deriveRootAndChain(Buffer.concat([Buffer.alloc(32, 0xff), ...secrets]), { info: 'WhisperText' })
