import { createCipheriv } from 'node:crypto'
import { StatusError } from '../../Types/status-error'
import { aesDecryptGCM } from '../common/crypto'

const NONCE_BYTES = 12
export const LENGTH_BYTES = 3
const MAX_PAYLOAD_BYTES = 2 ** 24 - 1
const TAG_BYTES = 16
const gcm = { authTagLength: TAG_BYTES }

/**
 * Frames after the handshake: length, ciphertext, auth tag. Each direction's frame counter is its nonce. This is the
 * hot path, so a stanza is encrypted straight into its frame.
 */
export function makeTransport(sendingKey: Uint8Array, receivingKey: Uint8Array) {
  const nextSendingNonce = makeNonceCounter()
  const nextReceivingNonce = makeNonceCounter()

  return {
    seal(plaintext: Uint8Array): Buffer {
      const frame = allocateFrame(plaintext.length + TAG_BYTES)
      const cipher = createCipheriv('aes-256-gcm', sendingKey, nextSendingNonce(), gcm)
      frame.set(cipher.update(plaintext), LENGTH_BYTES)
      cipher.final()
      frame.set(cipher.getAuthTag(), LENGTH_BYTES + plaintext.length)
      return frame
    },
    /** Takes a frame without its length. One that throws still consumes its nonce, so the next one decrypts. */
    open: (payload: Uint8Array): Buffer => aesDecryptGCM(payload, receivingKey, nextReceivingNonce()),
  }
}

/**
 * The nonces of one key: a big-endian counter in the last four of twelve bytes. Every call returns the same buffer.
 * Throws on overflow instead of wrapping around.
 */
export function makeNonceCounter(): () => Uint8Array {
  const nonce = Buffer.alloc(NONCE_BYTES)
  let counter = 0
  return () => {
    nonce.writeUInt32BE(counter++, NONCE_BYTES - 4)
    return nonce
  }
}

/** A handshake frame: a 3-byte big-endian length, then the payload unchanged. */
export function writeFrame(payload: Uint8Array): Buffer {
  const frame = allocateFrame(payload.length)
  frame.set(payload, LENGTH_BYTES)
  return frame
}

function allocateFrame(payloadLength: number): Buffer {
  if (payloadLength > MAX_PAYLOAD_BYTES) {
    throw new StatusError(`${payloadLength} bytes do not fit into a frame`, { statusCode: 400 })
  }
  const frame = Buffer.allocUnsafe(LENGTH_BYTES + payloadLength)
  frame.writeUIntBE(payloadLength, 0, LENGTH_BYTES)
  return frame
}

/** Reassembles frames from chunks of any size. Chunks are joined only to read a length or a complete frame. */
export function makeFrameReader() {
  let chunks: Buffer[] = []
  let bufferedBytes = 0
  let neededBytes = LENGTH_BYTES

  return {
    push(chunk: Uint8Array): void {
      chunks.push(Buffer.isBuffer(chunk) ? chunk : Buffer.from(chunk))
      bufferedBytes += chunk.length
    },
    /** The payload of the next frame, or `undefined` while it is incomplete. */
    next(): Buffer | undefined {
      if (bufferedBytes < neededBytes) return undefined
      const bytes = chunks.length === 1 ? chunks[0]! : Buffer.concat(chunks, bufferedBytes)
      const end = LENGTH_BYTES + bytes.readUIntBE(0, LENGTH_BYTES)
      if (bufferedBytes < end) {
        chunks = [bytes]
        neededBytes = end
        return undefined
      }
      chunks = bufferedBytes === end ? [] : [bytes.subarray(end)]
      bufferedBytes -= end
      neededBytes = LENGTH_BYTES
      return bytes.subarray(LENGTH_BYTES, end)
    },
  }
}
