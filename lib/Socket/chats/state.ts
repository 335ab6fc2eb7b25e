import type { Chat, CollectionName, SyncState } from '../../Types/chat'
import type { CacheStore, SocketConfig } from '../../Types/config'
import type { WAMessage } from '../../Types/message'
import type { makeMutex } from '../../Utils/common/make-mutex'
import type { CoreSocket } from '../core'

/**
 * A freshly linked device gets its history from the phone. Until the first of it has arrived and the app-state
 * collections are there too, events are held back, so that the app hears of chats with their names and settings.
 */
export interface InitialSync {
  syncState: SyncState
  /** Ends the wait for a phone that says nothing. */
  awaitingSyncTimeout: NodeJS.Timeout | undefined
  /** Runs from one chunk of recent history to the next. */
  historySyncPausedTimeout: NodeJS.Timeout | undefined
  /** Which parts of the history the app has been told of, as complete or paused. */
  historySyncStatus: { initialBootstrapComplete: boolean; recentSyncComplete: boolean }
  /** Chats of the history that an early flush has let out before their settings were there. */
  readonly deliveredChats: Map<string, Pick<Chat, 'lastMessageRecvTimestamp'>>
}

/** Switches with which the service steers its clients. They are not kept: each socket starts from the defaults. */
export interface ServerProps {
  /** A message to one person carries the token that this person gave us. */
  privacyTokenOn1to1: boolean
  /** So does the request for a profile picture. */
  profilePicPrivacyToken: boolean
  /** Our own tokens are issued to the LID, not to the phone number. */
  lidTrustedTokenIssueToLid: boolean
}

/** Turns a message that everyone has heard of into the events that follow from it. */
export type ProcessMessage = (
  message: WAMessage,
  options: {
    /** The message announces history that this socket wants. */
    shouldProcessHistoryMsg: boolean
  },
) => Promise<void>

/** What the subjects of this layer share. It lives as long as the socket. */
export interface ChatsState {
  readonly core: CoreSocket
  readonly config: SocketConfig
  /** One object for all layers, which see what the service changes. */
  readonly serverProps: ServerProps
  /** Messages whose content the phone was asked for, by id. */
  readonly placeholderResendCache: CacheStore
  readonly initialSync: InitialSync
  /** Collections that wait for their key. */
  readonly blockedCollections: Set<CollectionName>
  readonly appStatePatchMutex: ReturnType<typeof makeMutex>
  /** Who may see what, as the service said last. */
  privacySettings: Record<string, string | undefined> | undefined
  resyncAppState(collections: readonly CollectionName[], isInitialSync: boolean): Promise<void>
  /** Belongs to an outer layer, which hands it in. */
  processMessage: ProcessMessage
}
