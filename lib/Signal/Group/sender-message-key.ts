import { hkdf } from '../../Utils/common/crypto'

/** What one message is encrypted with. Most keys of overtaken messages are never used, so the seed waits till then. */
export class SenderMessageKey {
  #derived?: Buffer

  constructor(
    readonly iteration: number,
    readonly seed: Uint8Array,
  ) {}

  getIteration(): number {
    return this.iteration
  }

  getIv(): Buffer {
    return this.#derive().subarray(0, 16)
  }

  getCipherKey(): Buffer {
    return this.#derive().subarray(16)
  }

  getSeed(): Uint8Array {
    return this.seed
  }

  #derive(): Buffer {
    this.#derived ??= hkdf(this.seed, 48, { info: 'WhisperGroup' })
    return this.#derived
  }
}
