import { hmacSign } from '../../Utils/common/crypto'
import { SenderMessageKey } from './sender-message-key'

/** One position of a sender's chain: it gives this message's key and the next position, and no way back. */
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
