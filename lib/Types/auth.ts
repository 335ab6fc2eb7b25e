import type { proto } from '../../ZIZidur'
import type { WAMessageKey } from './message'

/** A Curve25519 key pair; both halves 32 bytes, the public key without its type byte. */
export interface CurveKeyPair {
  private: Uint8Array
  public: Uint8Array
}

/** A key pair whose public key, in its 33-byte form, is signed with the identity key. */
export interface SignedCurveKeyPair {
  keyPair: CurveKeyPair
  signature: Uint8Array
  keyId: number
}

export interface ProtocolAddress {
  name: string
  deviceId: number
}

export interface SignalIdentity {
  identifier: ProtocolAddress
  /** The public key in its 33-byte form. */
  identifierKey: Uint8Array
}

/** The account and device that the credentials describe. */
export interface Me {
  id: string
  name?: string
  lid?: string
}

export interface AccountSettings {
  unarchiveChats: boolean
  defaultDisappearingMode?: Pick<proto.Conversation, 'ephemeralExpiration' | 'ephemeralSettingTimestamp'>
}

/** A history notification from the phone. */
export interface ProcessedHistoryMessage {
  key: WAMessageKey
  messageTimestamp?: number
  /** Its encoded content, while its file is still to be fetched, and the tries so far. */
  unfinished?: { message: Uint8Array; tries: number }
}

/** Everything that identifies this companion device. One live object per socket, merged in place, never copied. */
export interface AuthenticationCreds {
  noiseKey: CurveKeyPair
  pairingEphemeralKeyPair: CurveKeyPair
  signedIdentityKey: CurveKeyPair
  signedPreKey: SignedCurveKeyPair
  registrationId: number
  /** 32 bytes in base64, shared with the phone through the QR code. */
  advSecretKey: string
  processedHistoryMessages: ProcessedHistoryMessage[]
  nextPreKeyId: number
  firstUnuploadedPreKeyId: number
  accountSyncCounter: number
  accountSettings: AccountSettings
  /** True once pairing by code has completed; pairing by QR code leaves it false. */
  registered: boolean
  pairingCode?: string
  lastPropHash?: string
  routingInfo?: Uint8Array
  me?: Me
  /** After a reload this is the record's plain JSON form, its bytes base64 text. */
  account?: proto.ADVSignedDeviceIdentity
  signalIdentities?: SignalIdentity[]
  platform?: string
  lastAccountSyncTimestamp?: number
  myAppStateKeyId?: string
}

/** The key store's value type for each key type. */
export interface SignalDataTypeMap {
  'pre-key': CurveKeyPair
  /** A serialised session record. */
  session: Uint8Array
  /** A peer's identity key, 33 bytes. */
  'identity-key': Uint8Array
  'sender-key': Uint8Array
  'sender-key-memory': Record<string, boolean>
  'app-state-sync-key': proto.Message.AppStateSyncKeyData
  'app-state-sync-version': LTHashState
  'lid-mapping': string
  'device-list': string[]
  tctoken: TrustedContactTokenRow
}

export interface LTHashState {
  version: number
  hash: Buffer
  indexValueMap: Record<string, { valueMac: Uint8Array }>
}

export interface TrustedContactTokenRow {
  token: Buffer
  timestamp?: string
  senderTimestamp?: number
}

export type SignalKeyType = keyof SignalDataTypeMap

/** The entries to write, by key type and id; `null` deletes the entry. */
export type SignalDataSet = { [T in SignalKeyType]?: Record<string, SignalDataTypeMap[T] | null> }

export interface SignalKeyStore {
  /** An id that is not stored may be absent from the result or map to `null`. */
  get<T extends SignalKeyType>(type: T, ids: string[]): Promise<Record<string, SignalDataTypeMap[T] | null | undefined>>
  set(data: SignalDataSet): Promise<void>
  clear?(): Promise<void>
  /** Identifies the backing storage, such as a folder: stores with the same value share their row locks. */
  readonly place?: string
}

export interface TransactionOptions {
  /** Commit attempts, at least one. */
  maxCommitRetries: number
  delayBetweenTriesMs?: number
}

/**
 * The socket's key store. Transactions with the same key are mutually exclusive, and their writes are committed
 * together at the end. Ratchet state is the exception: "session", "sender-key", "identity-key" and "lid-mapping"
 * entries are read fresh and written through, even inside a transaction, or a message key could be reused.
 */
export interface TransactionalKeyStore extends SignalKeyStore {
  transaction<T>(work: () => Promise<T>, key: string): Promise<T>
  isInTransaction(): boolean
  /**
   * Runs `work` under a row's mutex, which all sockets on the same `place` share. The holder must not open a
   * transaction of its own or lock the same row again: either would deadlock.
   */
  withRowLock<T>(type: 'session' | 'sender-key' | 'tctoken', id: string, work: () => Promise<T>): Promise<T>
  /** Runs detached work outside the caller's transaction, where its late writes would miss the commit. */
  outsideTransaction<T>(work: () => T): T
}

export interface AuthState {
  creds: AuthenticationCreds
  keys: SignalKeyStore
}
