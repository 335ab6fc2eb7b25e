import type { proto } from '../../ZIZidur'
import type { LastMessage, WAMessage, WAMessageKey } from './message'

export interface Contact {
  id: string
  /** The name saved in the host's address book. */
  name?: string
  /** The name the contact chose. */
  notify?: string
  verifiedName?: string
  imgUrl?: string | null
  username?: string
  lid?: string
  phoneNumber?: string
}

export type Chat = Omit<proto.Conversation, 'messages'> & {
  messages?: proto.HistorySyncMsg[] | { message: WAMessage }[] | null
  lastMessageRecvTimestamp?: number
}

/** The app-state collections, in the order in which a full resync asks for them. */
export const ALL_WA_PATCH_NAMES = [
  'critical_block',
  'critical_unblock_low',
  'regular_high',
  'regular_low',
  'regular',
] as const
export type CollectionName = (typeof ALL_WA_PATCH_NAMES)[number]

/** One outgoing change to a collection. */
export interface AppPatch {
  /** One action, and its time in milliseconds. */
  syncAction: proto.SyncActionValue
  /** The kind of record, then what it is about. */
  index: string[]
  type: CollectionName
  /** Version of the action's format. */
  apiVersion: number
  operation: proto.SyncdMutation.SyncdOperation
}

/** States of the initial sync, compared by identity. */
export const SyncState = {
  Connecting: 'connecting',
  AwaitingInitialSync: 'awaiting-initial-sync',
  Syncing: 'syncing',
  Online: 'online',
} as const
export type SyncState = (typeof SyncState)[keyof typeof SyncState]

export type WAPresence = 'unavailable' | 'available' | 'composing' | 'recording' | 'paused'
export interface PresenceData {
  lastKnownPresence: WAPresence
  lastSeen?: number
  groupOnlineCount?: number
}

export type LastMessages = LastMessage[] | proto.SyncActionValue.SyncActionMessageRange

/** One change to a chat or setting; the first member present, in this order, counts. */
export interface ChatModification {
  mute?: number | null
  archive?: boolean
  markRead?: boolean
  deleteForMe?: { key: WAMessageKey; timestamp: number; deleteMedia: boolean }
  clear?: unknown
  pin?: boolean
  contact?: proto.SyncActionValue.ContactAction | null
  disableLinkPreviews?: proto.SyncActionValue.PrivacySettingDisableLinkPreviewsAction
  star?: { messages: { id: string; fromMe?: boolean }[]; star: boolean }
  delete?: unknown
  pushNameSetting?: string
  quickReply?: { shortcut?: string; message?: string; deleted?: boolean; timestamp?: string }
  addLabel?: { id: string; name?: string; color?: number; predefinedId?: number; deleted?: boolean }
  addChatLabel?: { labelId: string }
  removeChatLabel?: { labelId: string }
  addMessageLabel?: { labelId: string; messageId: string }
  removeMessageLabel?: { labelId: string; messageId: string }
  lastMessages?: LastMessages
}
