/*
 * Creates new root, intermediate and static keys on each call and encodes the two certificates
 * that link them. The root and intermediate private keys are not returned, so a client must be
 * given the `rootKey` of the same call to verify the chain.
 */
import { PrivateKey } from '@signalapp/libsignal-client'
import { proto } from '../../ZIZidur'
import { generateAgreementKeys, publicBytes, type ServerIdentity } from './noise'

const ROOT_SERIAL = 0
const INTERMEDIATE_SERIAL = 1
const YEAR = 365 * 24 * 60 * 60

/** A root key and the chain below it: the root signs the intermediate, which signs the server's static key. */
export function issueCertificates(): ServerIdentity & { rootKey: Buffer } {
  const root = PrivateKey.generate()
  const intermediate = PrivateKey.generate()
  const staticKeys = generateAgreementKeys()

  const certificates = proto.CertChain.encode({
    intermediate: certify(root, ROOT_SERIAL, intermediate.getPublicKey().getPublicKeyBytes(), INTERMEDIATE_SERIAL),
    leaf: certify(intermediate, INTERMEDIATE_SERIAL, publicBytes(staticKeys), INTERMEDIATE_SERIAL + 1),
  }).finish()
  return { rootKey: root.getPublicKey().getPublicKeyBytes(), staticKeys, certificates }
}

/**
 * The signature covers the encoded details, and those same bytes are returned with it.
 * `issuerSerial` must equal the issuer's own serial: the leaf has serial 2 and issuer serial 1.
 */
function certify(issuer: PrivateKey, issuerSerial: number, key: Uint8Array, serial: number) {
  const now = Math.floor(Date.now() / 1000)
  const details = proto.CertChain.NoiseCertificate.Details.encode({
    serial,
    issuerSerial,
    key,
    notBefore: now - YEAR,
    notAfter: now + YEAR,
  }).finish()
  return { details, signature: issuer.sign(Buffer.from(details)) }
}
