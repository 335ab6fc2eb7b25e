import { proto } from '../../../ZIZidur'
import type { Chat, Contact } from '../../Types/chat'
import type { BufferedEvents, ChatUpdate, ZodadezEventMap } from '../../Types/events'
import type { Logger } from '../../Types/logger'
import {
  type MessageUpdate,
  type WAMessage,
  type WAMessageKey,
  WAMessageStatus,
  WAMessageStubType,
} from '../../Types/message'
import { trimUndefined } from '../common/generics'
import { toNumber } from '../common/numbers'
import {
  isRealMessage,
  shouldIncrementChatUnread,
  updateMessageWithEventResponse,
  updateMessageWithReaction,
  updateMessageWithReceipt,
} from './message-records'

/** The events that can be buffered and merged. All others are emitted at once. */
export const BUFFERABLE_EVENT = [
  'messaging-history.set',
  'chats.upsert',
  'chats.update',
  'chats.delete',
  'contacts.upsert',
  'contacts.update',
  'messages.upsert',
  'messages.update',
  'messages.delete',
  'messages.reaction',
  'message-receipt.update',
  'groups.update',
] as const
export type BufferableEvent = (typeof BUFFERABLE_EVENT)[number]

export const makeBufferData = (): BufferedEvents => ({
  historySets: {
    chats: new Map(),
    contacts: new Map(),
    messages: new Map(),
    pastParticipants: [],
    empty: true,
    isLatest: false,
  },
  chatUpserts: new Map(),
  chatUpdates: new Map(),
  waitingChatUpdates: new Map(),
  chatDeletes: new Set(),
  contactUpserts: new Map(),
  contactUpdates: new Map(),
  messageUpserts: new Map(),
  messageUpdates: new Map(),
  messageDeletes: new Map(),
  messageReactions: new Map(),
  messageReceipts: new Map(),
  groupUpdates: new Map(),
})

interface Context {
  /** The ids that earlier history sets have delivered. The phone repeats entries from chunk to chunk. */
  historyCache: Set<string>
  logger: Logger
}

type MergeRules = {
  [E in BufferableEvent]: (data: BufferedEvents, payload: ZodadezEventMap[E], context: Context) => void
}

/** How each event is merged into the buffer. An upsert absorbs earlier updates, a delete cancels them. */
const mergeRules: MergeRules = {
  'messaging-history.set'(data, payload, context) {
    const { historySets } = data
    // An on-demand history's messages are emitted on every request. Its chats and contacts are emitted only if they are
    // new: of the others the application has newer versions
    const isOnDemand = payload.syncType === proto.HistorySync.HistorySyncType.ON_DEMAND
    const contacts = payload.contacts.filter(({ id }) => !isOnDemand || !context.historyCache.has(`c:${id}`))
    for (const chat of payload.chats) mergeHistoryChat(data, chat, context)
    for (const contact of contacts) mergeHistoryContact(data, contact, context)
    for (const message of payload.messages) {
      const id = stringifyMessageKey(message.key)
      // The first copy may have been edited since
      if (!historySets.messages.has(id) && (addIfNew(context, id) || isOnDemand)) historySets.messages.set(id, message)
    }
    if (payload.pastParticipants?.length) {
      historySets.pastParticipants = mergePastParticipants([
        ...historySets.pastParticipants,
        ...payload.pastParticipants,
      ])
    }
    const { syncType, progress, chunkOrder, peerDataRequestSessionId } = payload
    Object.assign(historySets, { empty: false, syncType, progress, chunkOrder, peerDataRequestSessionId })
    historySets.isLatest ||= payload.isLatest === true
  },

  'chats.upsert'(data, chats, { logger }) {
    for (const incoming of chats) {
      const id = incoming.id ?? ''
      const inHistory = id && !data.chatUpserts.has(id) ? data.historySets.chats.get(id) : undefined
      if (inHistory) logger.debug({ chatId: id }, 'absorbed chat upsert in chat set')

      const held = data.chatUpserts.get(id) ?? inHistory
      const chat = held ? concatChats(held, incoming) : incoming
      if (!held) data.chatUpserts.set(id, chat)
      absorbChatUpdates(data, chat, logger)
      data.chatDeletes.delete(id)
    }
  },

  'chats.update'(data, updates) {
    for (const update of updates) {
      const id = update.id ?? ''
      const applies = update.conditional ? update.conditional(data) : true
      if (applies) {
        delete update.conditional
        for (const older of data.waitingChatUpdates.get(id) ?? []) supersede(older, update)
        const held = data.historySets.chats.get(id) ?? data.chatUpserts.get(id)
        if (held) concatChats(held, update)
        else data.chatUpdates.set(id, concatChats(data.chatUpdates.get(id) ?? {}, update))
      } else if (applies === undefined) {
        getOrInsert(data.waitingChatUpdates, id, []).push(update)
      }
      data.chatDeletes.delete(id)
    }
  },

  'chats.delete'(data, ids) {
    for (const id of ids) {
      data.chatDeletes.add(id)
      data.chatUpdates.delete(id)
      data.waitingChatUpdates.delete(id)
      data.chatUpserts.delete(id)
      data.historySets.chats.delete(id)
    }
  },

  'contacts.upsert'(data, contacts, { logger }) {
    for (const incoming of contacts) {
      const { id } = incoming
      const inHistory = data.contactUpserts.has(id) ? undefined : data.historySets.contacts.get(id)
      if (inHistory) logger.debug({ contactId: id }, 'absorbed contact upsert in contact set')

      const held = data.contactUpserts.get(id) ?? inHistory
      const contact = held ? Object.assign(held, trimUndefined(incoming)) : incoming
      if (!held) data.contactUpserts.set(id, contact)

      const update = data.contactUpdates.get(id)
      Object.assign(contact, { ...update, ...contact })
      data.contactUpdates.delete(id)
    }
  },

  'contacts.update'(data, updates) {
    for (const update of updates) {
      const id = update.id ?? ''
      const held = data.historySets.contacts.get(id) ?? data.contactUpserts.get(id)
      if (held) Object.assign(held, update)
      else data.contactUpdates.set(id, Object.assign(data.contactUpdates.get(id) ?? {}, update))
    }
  },

  'messages.upsert'(data, { messages, type }, { logger }) {
    for (const message of messages) {
      const id = stringifyMessageKey(message.key)
      const inHistory = data.historySets.messages.get(id)
      const held = data.messageUpserts.get(id)?.message ?? inHistory
      // The first timestamp of a message is the true one
      if (held) message.messageTimestamp = held.messageTimestamp
      absorbMessageUpdates(data, message, logger)

      if (!inHistory) {
        data.messageUpserts.set(id, { message, type })
        continue
      }
      logger.debug({ messageId: id }, 'absorbed message upsert in message set')
      data.historySets.messages.set(id, message)
    }
  },

  'messages.update'(data, updates, { logger }) {
    for (const incoming of updates) {
      const { key, update } = incoming
      const id = stringifyMessageKey(key)
      const held = data.historySets.messages.get(id) ?? data.messageUpserts.get(id)?.message
      if (held && !isForeignChange(incoming, held)) {
        updateMessage(held, update)
        if (update.status === WAMessageStatus.READ && !key.fromMe) countAsRead(data, held, logger)
        continue
      }
      const pending = data.messageUpdates.get(id) ?? []
      const mergeable = pending.find(other => !isForeignChange(incoming, other) && !isForeignChange(other, incoming))
      if (mergeable) applyUpdate(mergeable.update, update)
      else data.messageUpdates.set(id, [...pending, { key, update: { ...update } }])
    }
  },

  'messages.delete'(data, { keys }) {
    for (const key of keys ?? []) {
      const id = stringifyMessageKey(key)
      if (!data.messageDeletes.has(id)) data.messageDeletes.set(id, key)
      data.messageUpserts.delete(id)
      data.messageUpdates.delete(id)
    }
  },

  'messages.reaction'(data, reactions) {
    for (const { key, reaction } of reactions) {
      const id = stringifyMessageKey(key)
      const pending = () => getOrInsert(data.messageReactions, id, { key, reactions: [] })
      updateMessageWithReaction(data.messageUpserts.get(id)?.message ?? pending(), reaction)
    }
  },

  'message-receipt.update'(data, receipts) {
    for (const { key, receipt } of receipts) {
      const id = stringifyMessageKey(key)
      const pending = () => getOrInsert(data.messageReceipts, id, { key, userReceipt: [] })
      updateMessageWithReceipt(data.messageUpserts.get(id)?.message ?? pending(), receipt)
    }
  },

  'groups.update'(data, updates) {
    for (const update of updates) {
      const id = update.id ?? ''
      data.groupUpdates.set(id, Object.assign(data.groupUpdates.get(id) ?? {}, update))
    }
  },
}

/** Merges one event into the buffer, which takes ownership of the payload's objects and may mutate them. */
export function append<E extends BufferableEvent>(
  data: BufferedEvents,
  historyCache: Set<string>,
  event: E,
  payload: ZodadezEventMap[E],
  logger: Logger,
): void {
  mergeRules[event](data, payload, { historyCache, logger })
}

/** One event of each kind for the buffer's contents, in the order in which they are emitted. */
export function consolidateEvents(data: BufferedEvents): Partial<ZodadezEventMap> {
  const { empty, chats, contacts, messages, ...about } = data.historySets
  const upserts = [...data.messageUpserts.values()]
  const events: Partial<ZodadezEventMap> = {
    ...(!empty && {
      'messaging-history.set': {
        ...about,
        chats: [...chats.values()],
        contacts: [...contacts.values()],
        messages: [...messages.values()],
      },
    }),
    'chats.upsert': [...data.chatUpserts.values()],
    'chats.update': [...data.chatUpdates.values()],
    'chats.delete': [...data.chatDeletes],
    ...(upserts[0] && {
      'messages.upsert': { messages: upserts.map(({ message }) => message), type: upserts[0].type },
    }),
    'messages.update': [...data.messageUpdates.values()].flat(),
    ...(data.messageDeletes.size && { 'messages.delete': { keys: [...data.messageDeletes.values()] } }),
    'messages.reaction': [...data.messageReactions.values()].flatMap(({ key, reactions }) =>
      reactions.map(reaction => ({ key, reaction })),
    ),
    'message-receipt.update': [...data.messageReceipts.values()].flatMap(({ key, userReceipt }) =>
      userReceipt.map(receipt => ({ key, receipt })),
    ),
    'contacts.upsert': [...data.contactUpserts.values()],
    'contacts.update': [...data.contactUpdates.values()],
    'groups.update': [...data.groupUpdates.values()],
  }
  return Object.fromEntries(Object.entries(events).filter(([, payload]) => !Array.isArray(payload) || payload.length))
}

export const stringifyMessageKey = ({ remoteJid, id, fromMe }: WAMessageKey): string =>
  `${remoteJid},${id},${fromMe ? '1' : '0'}`

// Chats

/** Merges into `held`. Unread counts add up; a negative one means "marked as unread", and `null` clears that mark. */
function concatChats<T extends ChatUpdate>(held: T, incoming: ChatUpdate): T {
  const before = held.unreadCount
  Object.assign(held, incoming)
  const { unreadCount } = incoming
  if (typeof before !== 'number') return held
  if (unreadCount === null && before < 0) held.unreadCount = undefined
  if (typeof unreadCount === 'number' && unreadCount >= 0) held.unreadCount = unreadCount + Math.max(before, 0)
  return held
}

/** A conditional update is applied after the plain ones that overtook it, and must not undo them. */
function supersede(older: ChatUpdate, newer: ChatUpdate): void {
  for (const field of Object.keys(newer) as (keyof ChatUpdate)[]) delete older[field]
}

/** Merges earlier updates into a full chat. A conditional one is dropped if false, and keeps waiting if `undefined`. */
function absorbChatUpdates(data: BufferedEvents, chat: Chat, logger: Logger): void {
  const chatId = chat.id ?? ''
  let merged = data.chatUpdates.get(chatId)
  const undecided: ChatUpdate[] = []
  for (const waiting of data.waitingChatUpdates.get(chatId) ?? []) {
    const { conditional, ...update } = waiting
    const applies = conditional?.(data)
    if (applies) merged = concatChats(merged ?? {}, update)
    else if (applies === undefined) undecided.push(waiting)
    else logger.debug({ chatId }, 'chat update condition fail, removing')
  }
  data.chatUpdates.delete(chatId)
  if (undecided.length) data.waitingChatUpdates.set(chatId, undecided)
  else data.waitingChatUpdates.delete(chatId)

  if (!merged) return
  logger.debug({ chatId }, 'absorbed chat update in existing chat')
  Object.assign(chat, concatChats(merged, chat))
}

/** A message that was read while still in the buffer must not count as unread. */
function countAsRead({ chatUpdates, chatUpserts }: BufferedEvents, message: WAMessage, logger: Logger): void {
  const chatId = message.key.remoteJid ?? ''
  const chat = chatUpdates.get(chatId) ?? chatUpserts.get(chatId)
  if (!chat?.unreadCount || chat.unreadCount < 0) return
  if (!isRealMessage(message) || !shouldIncrementChatUnread(message)) return
  logger.debug({ chatId }, 'decrementing chat counter')
  chat.unreadCount--
  if (!chat.unreadCount) delete chat.unreadCount
}

// Messages

const authorInChat = ({ fromMe, participant }: WAMessageKey) => (fromMe ? '' : participant || '')

/**
 * Edits and revocations name their target by id alone, so in a group anyone could forge one for another's message.
 * An admin may revoke it: the application has to check that.
 */
const isForeignChange = ({ key, update }: MessageUpdate, message: { key: WAMessageKey }): boolean =>
  (Boolean(update.message?.editedMessage) || update.messageStubType === WAMessageStubType.REVOKE) &&
  authorInChat(key) !== authorInChat(message.key)

/**
 * Merges an update into a message or an earlier update. Event responses arrive one by one, so they are merged into the
 * list, which `Object.assign` would replace.
 */
function applyUpdate(held: Partial<WAMessage>, { eventResponses, ...update }: Partial<WAMessage>): void {
  Object.assign(held, update)
  for (const response of eventResponses ?? []) updateMessageWithEventResponse(held, response)
}

/** The update of a revoked message has the revocation's key: the message keeps its own. */
const updateMessage = (message: WAMessage, { key: _, ...update }: Partial<WAMessage>): void =>
  applyUpdate(message, update)

function absorbMessageUpdates(data: BufferedEvents, message: WAMessage, logger: Logger): void {
  const id = stringifyMessageKey(message.key)
  const pending = data.messageUpdates.get(id)
  if (!pending) return
  for (const { update } of pending.filter(update => !isForeignChange(update, message))) {
    logger.debug('absorbed prior message update in message upsert')
    updateMessage(message, update)
  }
  const foreign = pending.filter(update => isForeignChange(update, message))
  if (foreign.length) data.messageUpdates.set(id, foreign)
  else data.messageUpdates.delete(id)
}

// History

/** Adds an id to the history cache, and returns whether it was new. */
function addIfNew({ historyCache }: Context, id: string): boolean {
  const known = historyCache.has(id)
  historyCache.add(id)
  return !known
}

function mergeHistoryChat(data: BufferedEvents, chat: Chat, context: Context): void {
  const id = chat.id ?? ''
  const held = data.historySets.chats.get(id)
  if (held) {
    held.endOfHistoryTransferType = chat.endOfHistoryTransferType
  } else if (addIfNew(context, id)) {
    data.historySets.chats.set(id, chat)
    absorbChatUpdates(data, chat, context.logger)
  }
}

/** A contact that was emitted before is emitted again only if it brings a name. */
function mergeHistoryContact({ historySets }: BufferedEvents, contact: Contact, context: Context): void {
  const held = historySets.contacts.get(contact.id)
  if (held) {
    Object.assign(held, trimUndefined(contact))
  } else if (addIfNew(context, `c:${contact.id}`) || contact.notify || contact.name || contact.verifiedName) {
    historySets.contacts.set(contact.id, contact)
  }
}

/** One entry per group, with each former member once for every time they left. */
function mergePastParticipants(entries: proto.PastParticipants[]): proto.PastParticipants[] {
  const groups = new Map<string, { entry: proto.PastParticipants; members: Map<string, proto.PastParticipant> }>()
  for (const entry of entries) {
    const { members } = getOrInsert(groups, entry.groupJid ?? JSON.stringify(entry), { entry, members: new Map() })
    for (const member of entry.pastParticipants ?? []) {
      const { userJid, leaveTs, leaveReason } = member
      getOrInsert(members, `${userJid || ''}:${toNumber(leaveTs) || ''}:${leaveReason || ''}`, member)
    }
  }
  return [...groups.values()].map(({ entry, members }) => ({ ...entry, pastParticipants: [...members.values()] }))
}

function getOrInsert<T>(known: Map<string, T>, id: string, first: T): T {
  const value = known.get(id) ?? first
  known.set(id, value)
  return value
}
