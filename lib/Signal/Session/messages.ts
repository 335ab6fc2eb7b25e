import { proto } from '../../../ZIZidur'
import { KEY_BUNDLE_TYPE } from '../../Defaults/constants'
import { VERSION_BYTE } from '../message-version'

export const MAC_LENGTH = 8

export interface SignalMessage {
  ratchetKey: Uint8Array
  /** The message's index in the chain of its ratchet key. */
  counter: number
  ciphertext: Uint8Array
  /** The version byte and protobuf: the part of the message that the MAC covers. */
  content: Uint8Array
  mac: Uint8Array
}

/** Wraps a Signal message with what the receiver needs to build the session. */
export interface PreKeyMessage {
  registrationId: number
  preKeyId?: number
  signedPreKeyId: number
  baseKey: Uint8Array
  identityKey: Uint8Array
  message: Uint8Array
}

/** Serialises a message without its MAC. */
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

/** Sessions and chains are looked up by these keys, so only the 33-byte form with the type byte is accepted. */
function checkPublicKey(key: Uint8Array): void {
  if (key.length !== 33 || key[0] !== KEY_BUNDLE_TYPE[0]) throw new Error('Invalid public key')
}
