import { proto } from '../../../ZIZidur'
import { NOISE_MODE, WA_CERT_DETAILS } from '../../Defaults/constants'
import type { CurveKeyPair } from '../../Types/auth'
import { StatusError } from '../../Types/status-error'
import { aesDecryptGCM, aesEncryptGCM, Curve, hkdf, sha256 } from '../common/crypto'
import { makeNonceCounter } from './noise-transport'

/**
 * The client's side of a Noise XX handshake as the service speaks it. It differs from the published pattern in one
 * point: the client hello adds its key to the hash and nothing else, no empty payload.
 */
export function makeHandshake(ephemeral: CurveKeyPair, prologue: Uint8Array) {
  // The protocol name is padded to the hash length, so it is the initial hash as it stands.
  let hash: Uint8Array = Buffer.from(NOISE_MODE)
  let salt = hash
  let key = hash
  let nextNonce = makeNonceCounter()

  function authenticate(data: Uint8Array): void {
    hash = sha256(Buffer.concat([hash, data]))
  }

  function mixIntoKey(material: Uint8Array): void {
    ;[salt, key] = deriveKeys(material, salt)
    nextNonce = makeNonceCounter()
  }

  function encrypt(plaintext: Uint8Array): Uint8Array {
    const ciphertext = aesEncryptGCM(plaintext, key, nextNonce(), hash)
    authenticate(ciphertext)
    return ciphertext
  }

  function decrypt(ciphertext: Uint8Array): Uint8Array {
    const plaintext = aesDecryptGCM(ciphertext, key, nextNonce(), hash)
    authenticate(ciphertext)
    return plaintext
  }

  /** Server hello: learn the server's keys, check its certificates, answer with our own static key. */
  function processHandshake({ serverHello }: proto.HandshakeMessage, noiseKey: CurveKeyPair): Uint8Array {
    if (!serverHello?.ephemeral || !serverHello.static || !serverHello.payload) {
      throw new StatusError('incomplete server hello', { statusCode: 400 })
    }
    authenticate(serverHello.ephemeral)
    mixIntoKey(Curve.sharedKey(ephemeral.private, serverHello.ephemeral))
    const serverStatic = decrypt(serverHello.static)
    mixIntoKey(Curve.sharedKey(ephemeral.private, serverStatic))
    checkCertificates(proto.CertChain.decode(decrypt(serverHello.payload)), serverStatic)
    const ownStatic = encrypt(noiseKey.public)
    mixIntoKey(Curve.sharedKey(noiseKey.private, serverHello.ephemeral))
    return ownStatic
  }

  authenticate(prologue)
  authenticate(ephemeral.public)

  return {
    processHandshake,
    authenticate,
    mixIntoKey,
    encrypt,
    decrypt,
    /** The transport keys: sending, then receiving. */
    split: () => deriveKeys(new Uint8Array(), salt),
  }
}

function deriveKeys(material: Uint8Array, salt: Uint8Array): [Uint8Array, Uint8Array] {
  const keys = hkdf(material, 64, { salt })
  return [keys.subarray(0, 32), keys.subarray(32)]
}

/** The root key signs the intermediate certificate, which signs the leaf, which holds the server's static key. */
function checkCertificates({ leaf, intermediate }: proto.CertChain, serverStatic: Uint8Array): void {
  const { PUBLIC_KEY: rootKey, SERIAL: rootSerial } = WA_CERT_DETAILS
  const { Details } = proto.CertChain.NoiseCertificate
  const handshakeError = (message: string) => new StatusError(message, { statusCode: 400 })

  if (!rootKey) throw handshakeError("ZODADEZ_ROOT_KEY must hold the service's root public key, 64 hex digits")
  if (!leaf?.details || !leaf.signature) throw handshakeError('invalid noise leaf certificate')
  if (!intermediate?.details || !intermediate.signature) throw handshakeError('invalid noise intermediate certificate')

  const issuer = Details.decode(intermediate.details)
  if (!issuer.key || !Curve.verify(issuer.key, leaf.details, leaf.signature)) {
    throw handshakeError('noise certificate signature invalid')
  }
  if (!Curve.verify(rootKey, intermediate.details, intermediate.signature)) {
    throw handshakeError('noise intermediate certificate signature invalid')
  }
  const { key } = Details.decode(leaf.details)
  if (issuer.issuerSerial !== rootSerial || !key || !Buffer.from(serverStatic).equals(key)) {
    throw handshakeError('certification match failed')
  }
}
