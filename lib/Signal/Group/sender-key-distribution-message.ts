/*
 * Converts a sender key's fields to and from their wire bytes. `create` encodes the fields behind
 * the version byte and hands the result to the constructor, which parses it again, so built and
 * received messages take the same path and the getters reflect what the bytes hold.
 */
import { proto } from '../../../ZIZidur'
import { VERSION_BYTE } from '../message-version'
import { CiphertextMessage } from './ciphertext-message'

/** Distributes a sender key at its current iteration. Layout: version byte, protobuf. */
export class SenderKeyDistributionMessage extends CiphertextMessage {
  readonly id: number | undefined
  readonly iteration: number | undefined
  readonly chainKey: Uint8Array | undefined
  readonly signatureKey: Uint8Array | undefined

  constructor(readonly serialized: Uint8Array) {
    super()
    const { id, iteration, chainKey, signingKey } = decode(serialized.subarray(1))
    // `??` turns a null field into undefined but keeps 0, which is a usable id or iteration.
    this.id = id ?? undefined
    this.iteration = iteration ?? undefined
    this.chainKey = chainKey ?? undefined
    this.signatureKey = signingKey ?? undefined
  }

  static create(id: number, iteration: number, chainKey: Uint8Array, signingKey: Uint8Array) {
    const encoded = proto.SenderKeyDistributionMessage.encode({ id, iteration, chainKey, signingKey }).finish()
    return new SenderKeyDistributionMessage(Buffer.concat([VERSION_BYTE, encoded]))
  }

  getType(): number {
    return this.SENDERKEY_DISTRIBUTION_TYPE
  }

  getId(): number | undefined {
    return this.id
  }

  getIteration(): number | undefined {
    return this.iteration
  }

  getChainKey(): Uint8Array | undefined {
    return this.chainKey
  }

  getSignatureKey(): Uint8Array | undefined {
    return this.signatureKey
  }

  serialize(): Uint8Array {
    return this.serialized
  }
}

function decode(encoded: Uint8Array): proto.SenderKeyDistributionMessage {
  try {
    return proto.SenderKeyDistributionMessage.decode(encoded)
  } catch (error) {
    // A decoding failure reaches the caller as a plain `Error` whose message holds the original
    // error's name and text.
    throw new Error(String(error))
  }
}
