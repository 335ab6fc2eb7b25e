import type { CollectionName } from '../../Types/chat'
import type { CacheStore, SocketConfig } from '../../Types/config'
import type { WAMessage } from '../../Types/message'
import type { CoreSocket } from '../core'
import type { InitialSync } from './initial-sync'
import type { ServerProps } from './server-props'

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
  /** Who may see what, as the service said last. */
  privacySettings: Record<string, string | undefined> | undefined
  resyncAppState(collections: readonly CollectionName[], isInitialSync: boolean): Promise<void>
  /** Belongs to an outer layer, which hands it in. */
  processMessage: ProcessMessage
}
