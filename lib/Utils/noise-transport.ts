import { aesDecryptGCM, aesEncryptGCM } from './crypto'
import { generateIV } from './noise-handshake'

const NOTHING = new Uint8Array()

/** Encrypts and decrypts frames once the handshake is over. Each direction numbers its frames by itself. */
export function makeTransport(sendingKey: Uint8Array, receivingKey: Uint8Array) {
  let sent = 0
  let received = 0
  return {
    encrypt: (plaintext: Uint8Array) => aesEncryptGCM(plaintext, sendingKey, generateIV(sent++), NOTHING),
    /** A frame that fails has used its number all the same, so the next one decrypts. */
    decrypt: (ciphertext: Uint8Array) => aesDecryptGCM(ciphertext, receivingKey, generateIV(received++), NOTHING),
  }
}

const LENGTH_BYTES = 3
export const MAX_FRAME_BYTES = 2 ** 24 - 1

/** A frame on the wire: its length in three bytes, big-endian, then its payload. `intro` precedes the very first one. */
export function writeFrame(payload: Uint8Array, intro: Uint8Array = NOTHING): Buffer {
  const frame = Buffer.allocUnsafe(intro.length + LENGTH_BYTES + payload.length)
  frame.set(intro)
  frame.writeUIntBE(payload.length, intro.length, LENGTH_BYTES)
  frame.set(payload, intro.length + LENGTH_BYTES)
  return frame
}

/** Cuts what arrives, in pieces of any size, back into frames. Bytes are joined only once a frame is complete. */
export function makeFrameReader() {
  let pieces: Uint8Array[] = []
  let held = 0
  let needed = LENGTH_BYTES

  return {
    push(piece: Uint8Array): void {
      pieces.push(piece)
      held += piece.length
    },
    /** The payload of the next frame, when all of it is there. */
    next(): Uint8Array | undefined {
      if (held < needed) return undefined
      const bytes = pieces.length === 1 ? asBuffer(pieces[0]!) : Buffer.concat(pieces, held)
      const end = LENGTH_BYTES + bytes.readUIntBE(0, LENGTH_BYTES)
      const complete = held >= end
      pieces = [complete ? bytes.subarray(end) : bytes]
      held = pieces[0]!.length
      needed = complete ? LENGTH_BYTES : end
      return complete ? bytes.subarray(LENGTH_BYTES, end) : undefined
    },
  }
}

const asBuffer = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
