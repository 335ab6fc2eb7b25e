import { hmacSign } from '../../Utils/common/crypto'
import { SenderMessageKey } from './sender-message-key'

/** One step of a sender's symmetric ratchet: derives this iteration's message key and the next chain key. */
export class SenderChainKey {
  static readonly MESSAGE_KEY_SEED = Buffer.from([1])
  static readonly CHAIN_KEY_SEED = Buffer.from([2])
  readonly chainKey: Buffer

  constructor(
    readonly iteration: number,
    chainKey: Uint8Array,
  ) {
    this.chainKey = Buffer.from(chainKey)
  }

  getIteration(): number {
    return this.iteration
  }

  getSeed(): Buffer {
    return this.chainKey
  }

  getSenderMessageKey(): SenderMessageKey {
    return new SenderMessageKey(this.iteration, hmacSign(SenderChainKey.MESSAGE_KEY_SEED, this.chainKey))
  }

  getNext(): SenderChainKey {
    return new SenderChainKey(this.iteration + 1, hmacSign(SenderChainKey.CHAIN_KEY_SEED, this.chainKey))
  }
}
