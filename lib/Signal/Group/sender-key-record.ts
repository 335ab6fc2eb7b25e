import type { CurveKeyPair } from '../../Types/auth'
import { BufferJSON } from '../../Utils/keys/buffer-json'
import { MAX_MESSAGE_KEYS, SenderKeyState, type SenderKeyStateStructure } from './sender-key-state'

const MAX_STATES = 5

/** One sender's latest key states in one chat, oldest first: messages under an earlier one may still be in flight. */
export class SenderKeyRecord {
  senderKeyStates: SenderKeyState[]

  constructor(structures: SenderKeyStateStructure[] = []) {
    this.senderKeyStates = structures.map(structure => new SenderKeyState(structure))
  }

  /** Parses a stored row: a JSON array in UTF-8. */
  static deserialize(row: Uint8Array): SenderKeyRecord {
    const stored: StoredState[] | null = JSON.parse(Buffer.from(row).toString())
    return new SenderKeyRecord(stored?.map(readState))
  }

  isEmpty(): boolean {
    return this.senderKeyStates.length === 0
  }

  /** Without a key id, the latest. */
  getSenderKeyState(keyId?: number): SenderKeyState | undefined {
    if (keyId === undefined) return this.senderKeyStates.at(-1)
    return this.senderKeyStates.find(state => state.getKeyId() === keyId)
  }

  addSenderKeyState(keyId?: number, iteration?: number, chainKey?: Uint8Array, signingKey?: Uint8Array): void {
    this.senderKeyStates.push(SenderKeyState.create(keyId, iteration, chainKey, { public: signingKey }))
    if (this.senderKeyStates.length > MAX_STATES) this.senderKeyStates.shift()
  }

  setSenderKeyState(keyId: number, iteration: number, chainKey: Uint8Array, signingKey: CurveKeyPair): void {
    this.senderKeyStates = [SenderKeyState.create(keyId, iteration, chainKey, signingKey)]
  }

  /**
   * Caps the skipped message keys of all states together at `MAX_MESSAGE_KEYS`, dropping the oldest. Every message
   * parses and rewrites the whole row, and a sender can fill each state with skipped keys at will.
   */
  trimMessageKeys(): void {
    const lists = this.serialize().map(({ senderMessageKeys }) => senderMessageKeys)
    let excess = lists.reduce((sum, { length }) => sum + length, 0) - MAX_MESSAGE_KEYS
    for (const keys of lists) excess -= keys.splice(0, excess).length
  }

  serialize(): SenderKeyStateStructure[] {
    return this.senderKeyStates.map(state => state.getStructure())
  }
}

/** In a row, a `Buffer` is `{ type, data: number[] }`, or in older rows has base64 data or is an index-keyed object. */
type Stored<T> = T extends Buffer ? unknown : T extends object ? { [K in keyof T]: Stored<T[K]> } : T
type StoredState = Stored<SenderKeyStateStructure>

function readState(stored: StoredState): SenderKeyStateStructure {
  const { senderChainKey, senderSigningKey, senderMessageKeys } = stored
  return {
    ...stored,
    senderChainKey: { ...senderChainKey, seed: readBytes(senderChainKey.seed) },
    senderSigningKey: {
      ...senderSigningKey,
      public: readBytes(senderSigningKey.public),
      private: readBytes(senderSigningKey.private),
    },
    senderMessageKeys: Array.isArray(senderMessageKeys)
      ? senderMessageKeys.map(key => ({ ...key, seed: readBytes(key.seed) }))
      : [],
  }
}

function readBytes(stored: unknown = []): Buffer {
  const bytes = BufferJSON.reviver('', stored)
  if (bytes instanceof Uint8Array || Array.isArray(bytes)) return Buffer.from(bytes)
  // The index-keyed form of no bytes is `{}`
  return Buffer.from((bytes as { data?: number[] }).data ?? [])
}
