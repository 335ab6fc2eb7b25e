import { randomInt } from 'node:crypto'
import { proto } from '../../../ZIZidur'
import type { MessageContent } from '../../Types/message'

export const encodeMessage = (message: MessageContent): Uint8Array => proto.Message.encode(message).finish()

/** A newsletter is not encrypted, so its messages carry no padding. */
export const encodeNewsletterMessage = encodeMessage

/** The plaintext that is encrypted for a device: the message, with random padding to obscure its length. */
export const encodeWAMessage = (message: MessageContent): Uint8Array => writeRandomPadMax16(encodeMessage(message))

/** Appends 1 to 16 bytes of PKCS #7-style padding, of random length. */
export function writeRandomPadMax16(bytes: Uint8Array): Uint8Array {
  const length = randomInt(16) + 1
  return Buffer.concat([bytes, Buffer.alloc(length, length)])
}

/** Senders fill the padding as they like; only its last byte, the length, is read. */
export function unpadRandomMax16(padded: Uint8Array): Uint8Array {
  const length = padded.at(-1)
  if (length === undefined) throw new Error('unpadPkcs7 given empty bytes')
  if (length > padded.length) throw new Error(`unpad given ${padded.length} bytes, but pad is ${length}`)
  return new Uint8Array(padded.subarray(0, padded.length - length))
}
