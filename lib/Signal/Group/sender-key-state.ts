import type { CurveKeyPair } from '../../Types/auth'
import { generateSignalPubKey } from '../../Utils/common/crypto'
import { SenderChainKey } from './sender-chain-key'
import { SenderMessageKey } from './sender-message-key'

/** A state as stored. Bytes must be `Buffer`s, since the row format is that of `Buffer.toJSON`. */
export interface SenderKeyStateStructure {
  senderKeyId: number
  senderChainKey: { iteration: number; seed: Buffer }
  /** The private key is empty when the sender is somebody else. */
  senderSigningKey: { public: Buffer; private: Buffer }
  /** Skipped message keys, oldest first, for messages that arrive out of order. */
  senderMessageKeys: { iteration: number; seed: Buffer }[]
}

export const MAX_MESSAGE_KEYS = 2000

/** One sender key: its id, current chain key, signing key and skipped message keys. */
export class SenderKeyState {
  constructor(readonly structure: SenderKeyStateStructure) {}

  static create(keyId = 0, iteration = 0, chainKey?: Uint8Array, signingKey?: Partial<CurveKeyPair>): SenderKeyState {
    return new SenderKeyState({
      senderKeyId: keyId,
      senderChainKey: { iteration, seed: Buffer.from(chainKey ?? []) },
      senderSigningKey: {
        public: Buffer.from(signingKey?.public ?? []),
        private: Buffer.from(signingKey?.private ?? []),
      },
      senderMessageKeys: [],
    })
  }

  getKeyId(): number {
    return this.structure.senderKeyId
  }

  getSenderChainKey(): SenderChainKey {
    const { iteration, seed } = this.structure.senderChainKey
    return new SenderChainKey(iteration, seed)
  }

  setSenderChainKey(chainKey: SenderChainKey): void {
    this.structure.senderChainKey = { iteration: chainKey.getIteration(), seed: chainKey.getSeed() }
  }

  /** With its type byte. */
  getSigningKeyPublic(): Uint8Array {
    const { public: key } = this.structure.senderSigningKey
    return key.length === 32 ? generateSignalPubKey(key) : key
  }

  getSigningKeyPrivate(): Uint8Array {
    return this.structure.senderSigningKey.private
  }

  hasSenderMessageKey(iteration: number): boolean {
    return this.structure.senderMessageKeys.some(key => key.iteration === iteration)
  }

  addSenderMessageKey(messageKey: SenderMessageKey): void {
    const { senderMessageKeys } = this.structure
    senderMessageKeys.push({ iteration: messageKey.getIteration(), seed: Buffer.from(messageKey.getSeed()) })
    if (senderMessageKeys.length > MAX_MESSAGE_KEYS) senderMessageKeys.shift()
  }

  removeSenderMessageKey(iteration: number): SenderMessageKey | undefined {
    const { senderMessageKeys } = this.structure
    const index = senderMessageKeys.findIndex(key => key.iteration === iteration)
    const [found] = index < 0 ? [] : senderMessageKeys.splice(index, 1)
    return found && new SenderMessageKey(iteration, found.seed)
  }

  getStructure(): SenderKeyStateStructure {
    return this.structure
  }
}
