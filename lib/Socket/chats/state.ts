import type { Chat, CollectionName, SyncState } from '../../Types/chat'
import type { CacheStore, SocketConfig } from '../../Types/config'
import type { WAMessage } from '../../Types/message'
import type { makeMutex } from '../../Utils/common/make-mutex'
import type { CoreSocket } from '../core'

/**
 * A newly linked device gets its history from the phone. Events are buffered until the first chunk and the app-state
 * collections have arrived, so that chats are emitted with their names and settings.
 */
export interface InitialSync {
  syncState: SyncState
  /** Cancels the timeout of the wait for the phone's history. */
  cancelWait: (() => void) | undefined
  /** Restarted by each chunk of recent history; emits the "paused" status when it fires. */
  historySyncPausedTimeout: NodeJS.Timeout | undefined
  /** The sync types whose status, complete or paused, has been emitted. */
  historySyncStatus: { initialBootstrapComplete: boolean; recentSyncComplete: boolean }
  /** History chats that an early flush emitted before their settings had arrived. */
  readonly deliveredChats: Map<string, Pick<Chat, 'lastMessageRecvTimestamp'>>
}

/** Feature flags set by the server. Not persisted: each socket starts from the defaults. */
export interface ServerProps {
  /** 1:1 messages carry the recipient's tctoken. */
  privacyTokenOn1to1: boolean
  /** Profile picture requests carry the contact's tctoken. */
  profilePicPrivacyToken: boolean
  /** Our tctokens are issued to the contact's LID, not their PN. */
  lidTrustedTokenIssueToLid: boolean
}

/** Applies an upserted message's side effects and emits the resulting events. */
export type ProcessMessage = (
  message: WAMessage,
  options: {
    /** The message is a history sync notification of a type that this socket wants. */
    shouldProcessHistoryMsg: boolean
  },
) => Promise<void>

/** State shared by this layer's modules. It lives as long as the socket. */
export interface ChatsState {
  readonly core: CoreSocket
  readonly config: SocketConfig
  /** Shared with the outer layers and updated in place. */
  readonly serverProps: ServerProps
  /** Pending placeholder resend requests, by message id. */
  readonly placeholderResendCache: CacheStore
  readonly initialSync: InitialSync
  /** Collections blocked on a missing app-state key. */
  readonly blockedCollections: Set<CollectionName>
  readonly appStatePatchMutex: ReturnType<typeof makeMutex>
  /** Cached result of the last privacy query. */
  privacySettings: Record<string, string | undefined> | undefined
  resyncAppState(collections: readonly CollectionName[], isInitialSync: boolean): Promise<void>
  /** Injected by the receiving layer. */
  processMessage: ProcessMessage
}
