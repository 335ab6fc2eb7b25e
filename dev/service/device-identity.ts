import { createHmac } from 'node:crypto'
import type { PrivateKey } from '@signalapp/libsignal-client'
import { proto } from '../../ZIZidur'
import { toPublicKey } from './signal-store'

/** Domain separation prefixes for the account signature and the device signature. */
const ACCOUNT_PREFIX = Buffer.from([6, 0])
const DEVICE_PREFIX = Buffer.from([6, 1])

/** The account signature: the phone signs a new device's key index and identity key with its own identity key. */
export function createAccountSignature(phoneKey: PrivateKey, deviceKey: Uint8Array, keyIndex: number) {
  const details = proto.ADVDeviceIdentity.encode({
    rawId: 1,
    timestamp: Math.floor(Date.now() / 1000),
    keyIndex,
    accountType: proto.ADVEncryptionType.E2EE,
    deviceType: proto.ADVEncryptionType.E2EE,
  }).finish()
  return {
    details,
    accountSignatureKey: phoneKey.getPublicKey().getPublicKeyBytes(),
    accountSignature: phoneKey.sign(Buffer.concat([ACCOUNT_PREFIX, details, deviceKey])),
  }
}

/** The whole identity of a linked device, signed by the phone and by the device itself. */
export function signDeviceIdentity(phoneKey: PrivateKey, deviceKey: PrivateKey, keyIndex: number): Uint8Array {
  const publicKey = deviceKey.getPublicKey().getPublicKeyBytes()
  const identity = createAccountSignature(phoneKey, publicKey, keyIndex)
  const signed = Buffer.concat([DEVICE_PREFIX, identity.details, publicKey, identity.accountSignatureKey])
  return proto.ADVSignedDeviceIdentity.encode({ ...identity, deviceSignature: deviceKey.sign(signed) }).finish()
}

/** Adds an HMAC under the pairing secret, so that the service can't impersonate the phone. */
export function addIdentityHmac(identity: proto.ADVSignedDeviceIdentity, secret: Uint8Array): Uint8Array {
  const details = proto.ADVSignedDeviceIdentity.encode(identity).finish()
  const hmac = createHmac('sha256', secret).update(details).digest()
  return proto.ADVSignedDeviceIdentityHMAC.encode({ details, hmac }).finish()
}

/** Throws unless phone and device have both signed for the device's identity key. */
export function checkDeviceIdentity(identity: proto.ADVSignedDeviceIdentity, deviceKey: Uint8Array): void {
  const { details, accountSignatureKey, accountSignature, deviceSignature } = identity
  if (!details || !accountSignatureKey || !accountSignature || !deviceSignature) {
    throw new Error('incomplete device identity')
  }
  const verify = (key: Uint8Array, signature: Uint8Array, ...signed: Uint8Array[]) =>
    toPublicKey(key).verify(Buffer.concat(signed), Buffer.from(signature))
  if (!verify(accountSignatureKey, accountSignature, ACCOUNT_PREFIX, details, deviceKey)) {
    throw new Error('the phone has not signed this device identity')
  }
  if (!verify(deviceKey, deviceSignature, DEVICE_PREFIX, details, deviceKey, accountSignatureKey)) {
    throw new Error('the device has not signed its identity')
  }
}
