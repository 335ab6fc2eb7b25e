/*
 * Turns a history notification into the lists that 'messaging-history.set' carries. The compressed
 * bytes come from the notification itself or from a download; both ways lead through inflate,
 * which caps the size, and decodeHistory. processHistoryMessage then creates one result object per
 * chunk, and addConversation fills it conversation by conversation. Conversations are reused as
 * chats and lose their message lists on the way, so a decoded chunk can be processed once: a
 * second pass would find at most one message per conversation.
 */
import { type Readable, Writable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { createInflate } from 'node:zlib'
import { proto } from '../../../ZIZidur'
import { TimeMs } from '../../Defaults/constants'
import type { Contact } from '../../Types/chat'
import type { HistorySet } from '../../Types/events'
import type { MediaRequestOptions } from '../../Types/http'
import type { Logger } from '../../Types/logger'
import { type WAMessage, WAMessageStubType } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { isAnyLidUser, isAnyPnUser } from '../../WABinary/jid-utils'
import { trimUndefined } from '../common/generics'
import { toNumber } from '../common/numbers'
import { downloadContentFromMessage } from '../media/media-download'
import { toReadable } from '../media/media-source'
import { normalizeMessageContent } from '../records/message-records'
import { decodeHistory } from './history-decoding'

/**
 * After pairing, the phone sends the account's history in chunks, each announced by a notification. A small chunk is
 * inline; a large one is a media file.
 */
type HistoryNotification = proto.Message.HistorySyncNotification

export type ProcessedHistory = HistorySet & Required<Pick<HistorySet, 'lidPnMappings' | 'pastParticipants'>>

/** Incoming messages are blocked while a chunk downloads. */
const DOWNLOAD_LIMIT_MS = 5 * TimeMs.Minute
/** The limit on a chunk's inflated size. The phone cuts the history into chunks of a few megabytes. */
const MAX_CHUNK_BYTES = 64 * 1024 * 1024

/**
 * The null that a protobuf field may hold becomes undefined, so callers have a single value to
 * test for.
 */
export const getHistoryMsg = (message: proto.Message | null | undefined): HistoryNotification | undefined =>
  normalizeMessageContent(message)?.protocolMessage?.historySyncNotification ?? undefined

/**
 * A failed download or inflation rejects the promise before any processing starts, so the caller
 * gets a whole chunk or nothing.
 */
export async function downloadAndProcessHistorySyncNotification(
  notification: HistoryNotification,
  options: MediaRequestOptions,
  logger?: Logger,
): Promise<ProcessedHistory> {
  const { initialHistBootstrapInlinePayload: inline } = notification
  // The length is tested, not just the presence: an empty inline payload counts as absent and
  // leads to the download.
  const history = inline?.length
    ? await decodeHistory(await inflate(toReadable(inline)), logger)
    : await downloadHistory(notification, options, logger)
  return processHistoryMessage(history, logger)
}

export async function downloadHistory(
  { mediaKey, directPath }: HistoryNotification,
  options: MediaRequestOptions,
  logger?: Logger,
): Promise<proto.HistorySync> {
  // The time limit stands after the spread, so it replaces a timeLimitMs that the caller's options
  // may hold.
  const file = await downloadContentFromMessage({ mediaKey, directPath }, 'md-msg-hist', {
    options: { ...options, timeLimitMs: DOWNLOAD_LIMIT_MS },
  })
  return decodeHistory(await inflate(file), logger)
}

/**
 * Gathers the output in memory and counts it as it arrives, because the compressed size says
 * little about the inflated size. Data that is corrupt or cut short makes the inflater fail, which
 * rejects here as well.
 */
async function inflate(compressed: Readable): Promise<Buffer> {
  const pieces: Uint8Array[] = []
  let length = 0
  const collect = new Writable({
    write(piece: Uint8Array, _encoding, taken) {
      length += piece.length
      pieces.push(piece)
      // An error given to the callback fails the pipeline, which destroys the source and the
      // inflater, so the rest is not inflated. The check follows the push, so memory can exceed
      // the cap by one piece. Exactly 67108864 bytes still pass; one byte more is an error with
      // status 413.
      taken(length > MAX_CHUNK_BYTES ? new StatusError('The history chunk is too large', { statusCode: 413 }) : null)
    },
  })
  // The pipeline resolves after the collector has finished, so the pieces are complete when they
  // are joined. Output buffers of 256 KiB instead of zlib's default of 16 KiB mean fewer pieces: a
  // chunk at the cap takes about 256 of them.
  await pipeline(compressed, createInflate({ chunkSize: 256 * 1024 }), collect)
  return Buffer.concat(pieces)
}

const { INITIAL_BOOTSTRAP, RECENT, FULL, ON_DEMAND, PUSH_NAME } = proto.HistorySync.HistorySyncType
/**
 * For a type outside this set, conversations are ignored even if the chunk holds some.
 */
const WITH_CONVERSATIONS: ReadonlySet<number> = new Set([INITIAL_BOOTSTRAP, RECENT, FULL, ON_DEMAND])

/** Turns a chunk into the payload of 'messaging-history.set'. It mutates and reuses the chunk's objects. */
export function processHistoryMessage(history: proto.HistorySync, logger?: Logger): ProcessedHistory {
  // A chunk without a type is handled as an initial bootstrap, so its conversations are read. A
  // progress of 0 stays 0, since ?? replaces just null and undefined.
  const syncType = history.syncType ?? INITIAL_BOOTSTRAP
  const progress = history.progress ?? null
  logger?.trace({ progress }, `processing history of type ${syncType}`)
  const result: ProcessedHistory = {
    chats: [],
    contacts: [],
    messages: [],
    lidPnMappings: [],
    pastParticipants: history.pastParticipants ?? [],
    syncType,
    progress,
  }
  // This runs for chunks of every type. A pair that lacks one side is skipped.
  for (const { lidJid, pnJid } of history.phoneNumberToLidMappings ?? []) {
    if (lidJid && pnJid) result.lidPnMappings.push({ lid: lidJid, pn: pnJid })
  }
  if (syncType === PUSH_NAME) {
    for (const { id, pushname } of history.pushnames ?? []) {
      if (id) result.contacts.push({ id, notify: pushname ?? undefined })
    }
  }
  if (WITH_CONVERSATIONS.has(syncType)) {
    for (const conversation of history.conversations ?? []) addConversation(result, conversation)
  }
  return result
}

/**
 * Files one conversation under chats, contacts, messages and, if both addresses are known, the
 * mappings. Without an id it adds nothing, not even the messages. The message list has to be read
 * before it is deleted from the conversation further down.
 */
function addConversation(result: ProcessedHistory, conversation: proto.Conversation): void {
  const { id, displayName, name, username, lidJid, accountLid, pnJid } = conversation
  if (!id) return
  // Entries without a message or a key are dropped
  const messages = (conversation.messages ?? []).flatMap(({ message }) => (message?.key ? [message as WAMessage] : []))

  // The || operators let empty strings fall through: a displayName of '' with the name 'Ann' gives
  // 'Ann', and three empty names give undefined.
  const contact: Contact = {
    id,
    name: displayName || name || username || undefined,
    username: username || undefined,
    lid: lidJid || accountLid || undefined,
    phoneNumber: pnJid || undefined,
  }
  result.contacts.push(trimUndefined(contact))
  // The id decides which side is still to be found. A LID chat takes its PN from pnJid or, failing
  // that, from receipts; a PN chat takes its LID from lidJid. For an id of neither kind, lid is
  // false and no pair is stored.
  const mapping = isAnyLidUser(id)
    ? { lid: id, pn: pnJid || extractPnFromMessages(messages) }
    : { lid: isAnyPnUser(id) && lidJid, pn: id }
  if (mapping.lid && mapping.pn) result.lidPnMappings.push({ lid: mapping.lid, pn: mapping.pn })

  for (const { key, messageStubType, messageStubParameters } of messages) {
    const verifiedName = BUSINESS_STUBS.has(messageStubType) && messageStubParameters?.[0]
    // In a group the name belongs to the participant, otherwise to the chat. This can be a second
    // contact entry for an id that was already pushed above.
    if (verifiedName) result.contacts.push({ id: key.participant || key.remoteJid || id, verifiedName })
  }
  // All messages are emitted in one list. The chat keeps only the first
  delete conversation.messages
  // Both picks follow the order in which the chunk lists its messages. With our own message at
  // time 30 first and a received one at 20 second, the chat keeps the message of 30 and gets 20 as
  // lastMessageRecvTimestamp. If a pick finds nothing, the spread adds no field and the
  // conversation's own value stays.
  const [first] = messages
  const received = messages.find(({ key }) => !key.fromMe)
  result.chats.push(
    Object.assign(conversation, {
      ...(first && { messages: [{ message: first }] }),
      ...(received && { lastMessageRecvTimestamp: toNumber(received.messageTimestamp) }),
    }),
  )
  // Pushed one by one, because spreading a very long list into a single push call can exceed the
  // engine's limit on arguments.
  for (const message of messages) result.messages.push(message)
}

/** Stubs whose first parameter is a business's verified name. */
const BUSINESS_STUBS: ReadonlySet<unknown> = new Set([
  WAMessageStubType.BIZ_PRIVACY_MODE_TO_FB,
  WAMessageStubType.BIZ_PRIVACY_MODE_TO_BSP,
])

/** The receipts of messages that we sent can reveal the recipient's PN. */
const extractPnFromMessages = (messages: WAMessage[]) =>
  messages
    .filter(({ key }) => key.fromMe)
    .map(({ userReceipt }) => userReceipt?.[0]?.userJid)
    .find(isAnyPnUser)
