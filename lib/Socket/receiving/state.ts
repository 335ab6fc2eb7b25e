import type { LRUCache } from 'lru-cache'
import type { CurveKeyPair } from '../../Types/auth'
import type { CacheStore, SocketConfig } from '../../Types/config'
import type { makeMutex } from '../../Utils/common/make-mutex'
import type { Quota } from '../../Utils/common/quota'
import type { MessagesSocket } from '../sending'

/** Contacts whose tokens are stored, but who are not in the stored index yet. By the index expired tokens are found. */
export interface TokenIndex {
  readonly unsaved: Set<string>
  saving?: NodeJS.Timeout
  /** When this socket last threw expired tokens away. */
  prunedAt: number
}

export interface PreKey {
  id: number
  pair: CurveKeyPair
}

/** The one-time pre-keys that went out in retry receipts, by the device that got them. */
export interface OfferedPreKeys {
  /** The id of the last one. */
  readonly latest: LRUCache<string, number>
  /** One that went out more than once, a short while ago. */
  readonly repeated: LRUCache<string, PreKey>
}

/** What the subjects of this layer share. It lives as long as the socket. */
export interface ReceivingState {
  readonly inner: MessagesSocket
  readonly config: SocketConfig
  /** How often a message was asked for again, and how often it was sent again; see `retry-counts.ts`. */
  readonly msgRetryCache: CacheStore
  /** Calls by id: only the offer says what kind of call it is. */
  readonly callOfferCache: CacheStore
  /** Contacts whose new identity was dealt with a moment ago. */
  readonly identityAssertDebounce: LRUCache<string, true>
  /** One retry receipt at a time. */
  readonly retryMutex: ReturnType<typeof makeMutex>
  readonly offeredPreKeys: OfferedPreKeys
  /** Requests to the own phone that are under way, by the author of the message that is asked for. */
  readonly phoneRequests: Quota
  /** Contacts whose missing token is being asked for. */
  readonly inFlight463Recoveries: Set<string>
  readonly tokenIndex: TokenIndex
  /** The account is seen to be online, so its receipts say that messages have reached the user. */
  sendActiveReceipts: boolean
}
