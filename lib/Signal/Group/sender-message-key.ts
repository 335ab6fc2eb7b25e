import { hkdf } from '../../Utils/common/crypto'

/** One message's IV and cipher key. They are derived lazily from the seed, since most skipped keys are never used. */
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
