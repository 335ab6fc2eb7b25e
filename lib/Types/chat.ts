import type { proto } from '../../ZIZidur'
import type { LastMessage, WAMessage, WAMessageKey } from './message'

export interface Contact {
  id: string
  /** The name saved in our address book. */
  name?: string
  /** The contact's push name. */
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

/** One outgoing mutation of an app-state collection. */
export interface AppPatch {
  /** One action, with its timestamp in milliseconds. */
  syncAction: proto.SyncActionValue
  /** The kind of record, followed by its arguments, such as `['mute', jid]`. */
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

/** One change to a chat or setting. If several fields are set, the first in this order wins. */
export interface ChatModification {
  mute?: number | null
  archive?: boolean
  markRead?: boolean
  deleteForMe?: { key: WAMessageKey; timestamp: WAMessage['messageTimestamp']; deleteMedia: boolean }
  clear?: unknown
  pin?: boolean
  contact?: proto.SyncActionValue.ContactAction | null
  disableLinkPreviews?: proto.SyncActionValue.PrivacySettingDisableLinkPreviewsAction
  star?: { messages: Pick<WAMessageKey, 'id' | 'fromMe'>[]; star: boolean }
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
