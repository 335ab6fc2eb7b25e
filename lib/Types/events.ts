import type { proto } from '../../ZIZidur'
import type { AuthenticationCreds } from './auth'
import type { CallEvent } from './call'
import type { Chat, Contact, PresenceData } from './chat'
import type { ConnectionUpdate } from './connection'
import type { GroupMetadata, GroupMetadataParticipant, JoinRequestAction, ParticipantAction } from './group'
import type { Label, LabelAssociation } from './label'
import type { MessageReceiptUpdate, MessageUpdate, UpsertType, WAMessage, WAMessageKey } from './message'

export interface LIDMapping {
  lid: string
  pn: string
}

export interface HistorySet {
  chats: Chat[]
  contacts: Contact[]
  messages: WAMessage[]
  lidPnMappings?: LIDMapping[]
  pastParticipants?: proto.PastParticipants[]
  syncType?: proto.HistorySync.HistorySyncType | null
  progress?: number | null
  isLatest?: boolean
  chunkOrder?: number | null
  peerDataRequestSessionId?: string | null
}

export interface GroupChangeAuthor {
  author?: string
  authorPn?: string
  authorUsername?: string
}

/** Every event of the engine with its payload. */
export interface ZodadezEventMap {
  'connection.update': Partial<ConnectionUpdate>
  'creds.update': Partial<AuthenticationCreds>
  'messaging-history.set': HistorySet
  'messaging-history.status': {
    syncType: proto.HistorySync.HistorySyncType
    status: 'complete' | 'paused'
    explicit: boolean
  }
  'chats.upsert': Chat[]
  'chats.update': ChatUpdate[]
  'chats.delete': string[]
  'chats.lock': { id: string; locked: boolean }
  'presence.update': { id: string; presences: Record<string, PresenceData> }
  'contacts.upsert': Contact[]
  'contacts.update': Partial<Contact>[]
  'messages.upsert': { messages: WAMessage[]; type: UpsertType; requestId?: string }
  'messages.update': MessageUpdate[]
  'messages.delete': { keys: WAMessageKey[] }
  'messages.reaction': { key: WAMessageKey; reaction: proto.Reaction }[]
  'message-receipt.update': MessageReceiptUpdate[]
  'messages.media-update': {
    key: WAMessageKey
    media?: { ciphertext: Uint8Array; iv: Uint8Array }
    error?: Error
  }[]
  'groups.upsert': GroupMetadata[]
  'groups.update': Partial<GroupMetadata>[]
  'group-participants.update': GroupChangeAuthor & {
    id: string
    participants: GroupMetadataParticipant[]
    action: ParticipantAction
  }
  'group.join-request': GroupChangeAuthor & {
    id: string
    participant: string
    participantPn?: string
    action: JoinRequestAction
    method?: string
  }
  'group.member-tag.update': {
    groupId: string
    label: string
    participant: string
    participantAlt?: string
    messageTimestamp?: number
  }
  'blocklist.update': { blocklist: string[]; type: 'add' | 'remove' }
  call: CallEvent[]
  'labels.edit': Label
  'labels.association': { type: 'add' | 'remove'; association: LabelAssociation }
  'settings.update': { setting: string; value: unknown }
  'lid-mapping.update': LIDMapping
  'message-capping.update': Record<string, unknown>
  'newsletter.reaction': { id: string; server_id: string; reaction: { code?: string; count?: number } }
  'newsletter.view': { id: string; server_id: string; count: number }
  'newsletter-participants.update': { id: string; author: string; user: string; action: string; new_role: string }
  'newsletter-settings.update': { id: string; update: Record<string, unknown> }
}

export type ZodadezEvent = keyof ZodadezEventMap

export type ChatUpdate = Partial<Chat> & {
  /** Whether the update still applies. While this returns `undefined`, the update stays in the event buffer. */
  conditional?: (buffered: BufferedEvents) => boolean | undefined
}

/** The event buffer's contents, merged by chat, contact, message or group. Maps, because the keys are untrusted. */
export interface BufferedEvents {
  historySets: {
    chats: Map<string, Chat>
    contacts: Map<string, Contact>
    messages: Map<string, WAMessage>
    pastParticipants: proto.PastParticipants[]
    empty: boolean
    isLatest: boolean
    progress?: number | null
    syncType?: proto.HistorySync.HistorySyncType | null
    chunkOrder?: number | null
    peerDataRequestSessionId?: string | null
  }
  chatUpserts: Map<string, Chat>
  chatUpdates: Map<string, ChatUpdate>
  /** Updates whose condition can't be decided until their chat arrives, oldest first. They survive a flush. */
  waitingChatUpdates: Map<string, ChatUpdate[]>
  chatDeletes: Set<string>
  contactUpserts: Map<string, Contact>
  contactUpdates: Map<string, Partial<Contact>>
  messageUpserts: Map<string, { type: UpsertType; message: WAMessage }>
  /** A message has more than one only when someone other than its author has edited or revoked it. */
  messageUpdates: Map<string, MessageUpdate[]>
  messageDeletes: Map<string, WAMessageKey>
  messageReactions: Map<string, { key: WAMessageKey; reactions: proto.Reaction[] }>
  messageReceipts: Map<string, { key: WAMessageKey; userReceipt: proto.UserReceipt[] }>
  groupUpdates: Map<string, Partial<GroupMetadata>>
}

export interface EventEmitter {
  on<T extends ZodadezEvent>(event: T, listener: (payload: ZodadezEventMap[T]) => void): void
  off<T extends ZodadezEvent>(event: T, listener: (payload: ZodadezEventMap[T]) => void): void
  removeAllListeners<T extends ZodadezEvent>(event: T): void
  emit<T extends ZodadezEvent>(event: T, payload: ZodadezEventMap[T]): boolean
}
