/*
 * Builds, parses and verifies signed group ciphertexts. `create` signs the version byte and
 * protobuf, appends the signature and parses the result through the constructor, as for received
 * bytes. Parsing doesn't check the signature: a receiver calls `verifySignature` with the sender's
 * public key before relying on the ciphertext.
 */
import { proto } from '../../../ZIZidur'
import { Curve } from '../../Utils/common/crypto'
import { VERSION_BYTE } from '../message-version'
import { CiphertextMessage } from './ciphertext-message'

const SIGNATURE_LENGTH = 64

/** A message encrypted with a sender key. Layout: version byte, protobuf, signature over both. */
export class SenderKeyMessage extends CiphertextMessage {
  readonly messageVersion: number
  readonly keyId: number | undefined
  readonly iteration: number | undefined
  readonly ciphertext: Uint8Array | undefined
  readonly signature: Uint8Array

  constructor(readonly serialized: Uint8Array) {
    super()
    // The version is the high four bits: 0x33 gives 3, and empty input gives 0.
    this.messageVersion = (serialized[0] ?? 0) >> 4
    this.signature = serialized.subarray(-SIGNATURE_LENGTH)
    // In a 100-byte message, the protobuf is bytes 1 to 35 and the signature bytes 36 to 99.
    const { id, iteration, ciphertext } = proto.SenderKeyMessage.decode(serialized.subarray(1, -SIGNATURE_LENGTH))
    this.keyId = id ?? undefined
    this.iteration = iteration ?? undefined
    this.ciphertext = ciphertext ?? undefined
  }

  static create(id: number, iteration: number, ciphertext: Uint8Array, signingKey: Uint8Array): SenderKeyMessage {
    const encoded = proto.SenderKeyMessage.encode({ id, iteration, ciphertext }).finish()
    const signed = Buffer.concat([VERSION_BYTE, encoded])
    return new SenderKeyMessage(Buffer.concat([signed, Curve.sign(signingKey, signed)]))
  }

  getType(): number {
    return this.SENDERKEY_TYPE
  }

  getKeyId(): number | undefined {
    return this.keyId
  }

  getIteration(): number | undefined {
    return this.iteration
  }

  getCipherText(): Uint8Array | undefined {
    return this.ciphertext
  }

  serialize(): Uint8Array {
    return this.serialized
  }

  /**
   * Returns normally on a match and throws otherwise, so there is no result to test.
   */
  verifySignature(signingKey: Uint8Array): void {
    const signed = this.serialized.subarray(0, -SIGNATURE_LENGTH)
    if (!Curve.verify(signingKey, signed, this.signature)) throw new Error('Invalid signature!')
  }
}
