/*
 * Turns what a caller wants to send into a `WebMessageInfo` in two stages. The first builds the
 * message for the content's kind and puts view-once, mentions, edit, context info and secret
 * around or into it. The second adds quote and expiry, which depend on the chat, and then the key,
 * time and status. It changes the message it is given, so a message used there keeps the quote and
 * expiry of that chat.
 */
import { randomBytes } from 'node:crypto'
import { proto } from '../../../ZIZidur'
import type { WAMessage } from '../../Types/message'
import type { AnyMessageContent, MessageFromContentOptions } from '../../Types/message-content'
import { isJidGroup, isJidNewsletter, isJidStatusBroadcast, jidNormalizedUser } from '../../WABinary/jid-utils'
import { generateMessageIDV2 } from '../common/identifiers'
import { unixTimestampSeconds } from '../common/numbers'
import { getContentType, normalizeMessageContent } from '../records/message-records'
import { shouldIncludeReportingToken } from '../reporting-utils'
import { addContext, contextOwner } from './message-context'
import { buildMessage } from './message-kinds'

/** Builds a message ready for sending: its content, wrapped in a `WebMessageInfo`. */
export async function generateWAMessage(
  jid: string,
  content: AnyMessageContent,
  options: MessageFromContentOptions,
): Promise<WAMessage> {
  const logger = options.logger?.child({ msgId: options.messageId })
  const message = await generateWAMessageContent(content, { ...options, jid, logger })
  return generateWAMessageFromContent(jid, message, options)
}

/** The order of the steps matters: each one wraps or extends the result of the ones before. */
export async function generateWAMessageContent(
  content: AnyMessageContent,
  options: MessageFromContentOptions,
): Promise<proto.Message> {
  let message = await buildMessage(content, options)
  const { viewOnce, mentions, mentionAll, edit, contextInfo, albumParentKey } = content

  if (viewOnce) message = { viewOnceMessage: { message } }
  // Before the edit step, so that the mentions end up inside `editedMessage`.
  if (mentions?.length || mentionAll) addContext(message, mentionContext(message, content))
  if (edit) {
    const type = proto.Message.ProtocolMessage.Type.MESSAGE_EDIT
    message = { protocolMessage: { key: edit, editedMessage: message, timestampMs: Date.now(), type } }
  }
  // After the mentions, so that the caller's fields win: an empty `mentionedJid` here undoes
  // `mentions`.
  if (contextInfo) addContext(message, contextInfo)

  const messageContextInfo = { ...message.messageContextInfo }
  if (albumParentKey) {
    const associationType = proto.MessageAssociation.AssociationType.MEDIA_ALBUM
    messageContextInfo.messageAssociation = { associationType, parentMessageKey: albumParentKey }
  }
  // A secret that is already there, such as a poll's given one, is kept.
  if (shouldIncludeReportingToken(message)) messageContextInfo.messageSecret ??= randomBytes(32)
  // A reaction has neither secret nor association, so the field is left out instead of being sent
  // empty.
  const isEmpty = Object.keys(messageContextInfo).length === 0
  return proto.Message.fromObject({ ...message, ...(!isEmpty && { messageContextInfo }) })
}

/** With mentions but no `mentionAll`, these types leave `nonJidMentions` unset, where texts and polls send 0. */
const KINDS_OMITTING_ZERO_MENTIONS: ReadonlySet<string | undefined> = new Set<keyof proto.Message>([
  'contactMessage',
  'contactsArrayMessage',
  'locationMessage',
  'productMessage',
  'imageMessage',
  'videoMessage',
  'ptvMessage',
  'audioMessage',
  'documentMessage',
  'stickerMessage',
])

/**
 * Sets `nonJidMentions` to 1 for `mentionAll`; otherwise to 0 for a plain text, and to nothing for
 * an image or when the message already has context info.
 */
function mentionContext(message: proto.Message, { mentions, mentionAll }: AnyMessageContent): proto.ContextInfo {
  const leavesUnset = contextOwner(message)?.contextInfo || KINDS_OMITTING_ZERO_MENTIONS.has(getContentType(message))
  return {
    mentionedJid: mentions?.length ? mentions : undefined,
    nonJidMentions: mentionAll ? 1 : leavesUnset ? undefined : 0,
  }
}

/** Wraps content in the `WebMessageInfo` that is sent and stored. Adds quote and expiry to `message` in place. */
export function generateWAMessageFromContent(
  jid: string,
  message: proto.Message,
  {
    userJid,
    messageId,
    timestamp,
    quoted,
    ephemeralExpiration,
  }: Pick<MessageFromContentOptions, 'userJid' | 'messageId' | 'timestamp' | 'quoted' | 'ephemeralExpiration'>,
): WAMessage {
  const content = normalizeMessageContent(message)
  if (content && !isJidNewsletter(jid)) {
    if (quoted) addContext(content, quoteContext(quoted, jid, userJid))
    // Protocol messages, such as edits and deletions, get no expiry.
    if (ephemeralExpiration && !content.protocolMessage) addContext(content, { expiration: ephemeralExpiration })
  }
  const isShared = isJidGroup(jid) || isJidStatusBroadcast(jid)
  return proto.WebMessageInfo.fromObject({
    key: { remoteJid: jid, fromMe: true, id: messageId ?? generateMessageIDV2() },
    message,
    messageTimestamp: unixTimestampSeconds(timestamp),
    participant: isShared ? userJid : undefined,
    status: proto.WebMessageInfo.Status.PENDING,
  }) as WAMessage
}

/** A quote embeds the original content without its `contextInfo`, so quotes don't nest. */
function quoteContext({ key, message, participant }: WAMessage, jid: string, userJid: string): proto.ContextInfo {
  // An own message names `userJid`, whatever the key says. Otherwise a participant comes first,
  // for groups; in a private chat there is none and the chat's JID is the author's.
  const author = key.fromMe ? userJid : participant || key.participant || key.remoteJid
  const original = normalizeMessageContent(message)
  const kind = getContentType(original)
  const content = kind && original?.[kind]
  // Only the field of this kind is taken over, so the original's `messageContextInfo` with its
  // secret stays out. A `conversation` is a string with no context info to remove, so it is used
  // as it is; without content the quote is an empty message.
  return {
    participant: jidNormalizedUser(author),
    stanzaId: key.id,
    quotedMessage: kind
      ? { [kind]: typeof content === 'object' ? { ...content, contextInfo: undefined } : content }
      : {},
    remoteJid: key.remoteJid === jid ? undefined : key.remoteJid,
  }
}
