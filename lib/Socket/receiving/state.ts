import type { LRUCache } from 'lru-cache'
import type { CurveKeyPair } from '../../Types/auth'
import type { CacheStore, SocketConfig } from '../../Types/config'
import type { makeMutex } from '../../Utils/common/make-mutex'
import type { Quota } from '../../Utils/common/quota'
import type { MessagesSocket } from '../sending'
import type { QueueQuota } from './stanza-limits'

/**
 * Pending additions to the stored index of JIDs that have a tctoken. Pruning finds expired tokens through that index.
 */
export interface TokenIndex {
  readonly unsaved: Set<string>
  saving?: NodeJS.Timeout
  /** When this socket last pruned expired tokens. */
  prunedAt: number
}

export interface PreKey {
  id: number
  pair: CurveKeyPair
}

/** The one-time pre-keys sent in retry receipts, by recipient device. */
export interface OfferedPreKeys {
  /** The id of the last one. */
  readonly latest: LRUCache<string, number>
  /** A pre-key that was recently sent more than once. */
  readonly repeated: LRUCache<string, PreKey>
}

/** A received message that waits until it can be stored. */
export interface UnstoredMessage {
  /** The sender's PN and LID, as far as the stanza names them. */
  sender: string[]
  /** Resolves to `false` if the key store still fails. */
  attempt(): Promise<boolean>
  /** Frees its share of the queue quota. */
  release(): void
}

/** State shared by this layer's modules. It lives as long as the socket. */
export interface ReceivingState {
  readonly inner: MessagesSocket
  readonly config: SocketConfig
  /** Counts of retry receipts sent and of resends; see `retry-counts.ts`. */
  readonly msgRetryCache: CacheStore
  /** Call offers by call id: only the offer says what kind of call it is. */
  readonly callOfferCache: CacheStore
  /** Contacts whose identity change was handled a moment ago. */
  readonly identityAssertDebounce: LRUCache<string, true>
  /** One retry receipt at a time. */
  readonly retryMutex: ReturnType<typeof makeMutex>
  /** Serialises the sessions renewed in the background, which no message waits for. */
  readonly renewalMutex: ReturnType<typeof makeMutex>
  /** True during the pause after a retry receipt, which holds up all messages and the offline queue. */
  isPausedForRetry: boolean
  readonly unstoredMessages: UnstoredMessage[]
  /** The addresses of their senders. */
  unstoredSenders: Set<string>
  /** Limits the memory of queued stanzas and of unstored messages. */
  readonly queueQuota: QueueQuota
  readonly offeredPreKeys: OfferedPreKeys
  /** Limits in-flight placeholder resend requests, per author of the missing message. */
  readonly phoneRequests: Quota
  /** Contacts whose tctoken is being requested after a 463 nack. */
  readonly inFlight463Recoveries: Set<string>
  readonly tokenIndex: TokenIndex
  /** True while our presence is "available"; otherwise delivery receipts have the type "inactive". */
  sendActiveReceipts: boolean
}
