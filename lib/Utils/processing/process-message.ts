/*
 * Derives events from one message by building up a chat update and passing the content to the
 * matching branch. The chat object is shared with the handlers through processing, so they can add
 * fields to it. It is emitted last, after the events of the branches, and only if it has more than
 * its id.
 */
import { pino } from 'pino'
import type { WAMessage } from '../../Types/message'
import { jidNormalizedUser } from '../../WABinary/jid-utils'
import { toNumber } from '../common/numbers'
import { getChatId } from '../records/message-keys'
import { isRealMessage, normalizeMessageContent, shouldIncrementChatUnread } from '../records/message-records'
import type { MessageProcessingContext, Processing } from './context'
import { receiveEventResponse } from './event-responses'
import { processGroupStub } from './group-stubs'
import { isSpoofed, processProtocolMessage } from './protocol-messages'

export type { MessageProcessingContext } from './context'

const silent = pino({ level: 'silent' })

/** Emits the events that follow from a message, after its 'messages.upsert'. */
export async function processMessage(message: WAMessage, context: MessageProcessingContext): Promise<void> {
  // The default signal never aborts, since nothing keeps its controller.
  const { creds, ev, logger = silent, ended = new AbortController().signal } = context
  const chat: Processing['chat'] = { id: jidNormalizedUser(getChatId(message.key)) }
  const processing = { message, chat, context: { ...context, logger, ended } }
  const content = normalizeMessageContent(message.message)
  const isReal = isRealMessage(message)
  if (isReal) {
    chat.messages = [{ message }]
    chat.conversationTimestamp = toNumber(message.messageTimestamp)
    if (shouldIncrementChatUnread(message)) chat.unreadCount = 1
  }
  // A reaction is included if it answers our own message. The setting decides whether such
  // activity unarchives the chat.
  if ((isReal || content?.reactionMessage?.key?.fromMe) && creds.accountSettings.unarchiveChats) {
    chat.archived = false
    chat.readOnly = false
  }

  if (content?.protocolMessage) {
    // Returning here also skips the chat update at the end, so a rejected message emits nothing.
    if (isSpoofed(content.protocolMessage, processing)) return
    await processProtocolMessage(content.protocolMessage, processing)
  } else if (content?.reactionMessage?.key) {
    const { key: target, ...reaction } = content.reactionMessage
    ev.emit('messages.reaction', [{ reaction: { ...reaction, key: message.key }, key: target }])
  } else if (content?.encEventResponseMessage) {
    await receiveEventResponse(content.encEventResponseMessage, processing)
  } else if (message.messageStubType) {
    processGroupStub(processing)
  }

  // The id is always set, so a second property means that something changed.
  if (Object.keys(chat).length > 1) ev.emit('chats.update', [chat])
}

export default processMessage
