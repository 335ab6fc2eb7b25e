import { proto } from '../../../ZIZidur'
import { KEY_BUNDLE_TYPE } from '../../Defaults/constants'

/** Version 3, as the message's own and as the newest that its sender speaks. */
const VERSION_BYTE = Buffer.from([0x33])
export const MAC_LENGTH = 8

export interface SignalMessage {
  ratchetKey: Uint8Array
  /** The message's number under its ratchet key. */
  counter: number
  ciphertext: Uint8Array
  /** All that the MAC covers of the message. */
  content: Uint8Array
  mac: Uint8Array
}

/** Brings a message together with what the receiver needs to begin a session. */
export interface PreKeyMessage {
  registrationId: number
  preKeyId?: number
  signedPreKeyId: number
  baseKey: Uint8Array
  identityKey: Uint8Array
  message: Uint8Array
}

/** A message but for its MAC. */
export const writeSignalMessage = (fields: proto.SignalMessage): Buffer =>
  Buffer.concat([VERSION_BYTE, proto.SignalMessage.encode(fields).finish()])

export function readSignalMessage(bytes: Uint8Array): SignalMessage {
  checkVersion(bytes)
  const content = bytes.subarray(0, -MAC_LENGTH)
  const { ratchetKey, counter, ciphertext } = proto.SignalMessage.decode(content.subarray(1))
  if (!ratchetKey || counter == null || !ciphertext) throw new Error('Incomplete message')
  checkPublicKey(ratchetKey)
  return { ratchetKey, counter, ciphertext, content, mac: bytes.subarray(-MAC_LENGTH) }
}

export const writePreKeyMessage = (fields: PreKeyMessage): Buffer =>
  Buffer.concat([VERSION_BYTE, proto.PreKeySignalMessage.encode(fields).finish()])

export function readPreKeyMessage(bytes: Uint8Array): PreKeyMessage {
  checkVersion(bytes)
  const { registrationId, preKeyId, signedPreKeyId, baseKey, identityKey, message } = proto.PreKeySignalMessage.decode(
    bytes.subarray(1),
  )
  if (signedPreKeyId == null || !baseKey || !identityKey || !message) throw new Error('Incomplete pre-key message')
  checkPublicKey(baseKey)
  checkPublicKey(identityKey)
  return {
    registrationId: registrationId ?? 0,
    preKeyId: preKeyId ?? undefined,
    signedPreKeyId,
    baseKey,
    identityKey,
    message,
  }
}

function checkVersion([version = 0]: Uint8Array): void {
  if (version >> 4 !== 3) throw new Error(`Unknown message version: ${version >> 4}`)
}

/** Sessions and chains are found by these keys, so they are taken in one form only. */
function checkPublicKey(key: Uint8Array): void {
  if (key.length !== 33 || key[0] !== KEY_BUNDLE_TYPE[0]) throw new Error('Invalid public key')
}
