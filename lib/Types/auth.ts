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

/** Everything that identifies this companion device. One live object per socket, merged in place, never copied. */
export interface AuthenticationCreds {
  noiseKey: CurveKeyPair
  pairingEphemeralKeyPair: CurveKeyPair
  signedIdentityKey: CurveKeyPair
  signedPreKey: SignedCurveKeyPair
  registrationId: number
  /** Base64 text of 32 bytes, shared with the phone through the QR text. */
  advSecretKey: string
  processedHistoryMessages: { key: WAMessageKey; messageTimestamp?: number }[]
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

/** What the key store holds, by type of entry. */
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

/** Type of entry to id to value; null deletes. */
export type SignalDataSet = { [T in SignalKeyType]?: Record<string, SignalDataTypeMap[T] | null> }

export interface SignalKeyStore {
  /** An id that is not stored is absent from the answer or null in it, at the store's choice. */
  get<T extends SignalKeyType>(type: T, ids: string[]): Promise<Record<string, SignalDataTypeMap[T] | null | undefined>>
  set(data: SignalDataSet): Promise<void>
  clear?(): Promise<void>
  /** Names the place behind the store: stores with the same name share their row locks. */
  readonly place?: string
}

export interface TransactionOptions {
  /** Commit attempts, at least one. */
  maxCommitRetries: number
  delayBetweenTriesMs?: number
}

/**
 * The socket's key store. Work under one key runs alone, and its writes are stored together at its end. Ratchets are
 * the exception: "session", "sender-key", "identity-key" and "lid-mapping" entries are read fresh and written at once,
 * also inside a transaction, or a message key could serve twice.
 */
export interface TransactionalKeyStore extends SignalKeyStore {
  transaction<T>(work: () => Promise<T>, key: string): Promise<T>
  isInTransaction(): boolean
  /**
   * Runs work on one row alone. All sockets on the same folder share the lock. Whoever holds it opens no transaction of
   * its own and doesn't ask for the same row again: both would wait for ever.
   */
  withRowLock<T>(type: 'session' | 'sender-key', id: string, work: () => Promise<T>): Promise<T>
  /** Starts detached work outside the calling task's transaction, whose late writes would be in no commit. */
  outsideTransaction<T>(work: () => T): T
}

export interface AuthState {
  creds: AuthenticationCreds
  keys: SignalKeyStore
}
