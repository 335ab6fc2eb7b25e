import { proto } from '../../../ZIZidur'
import type { WAMessage } from '../../Types/message'
import type { Processing } from './context'

type Result = proto.Message.PeerDataOperationRequestResponseMessage.PeerDataOperationResult

/** The phone's response to a placeholder resend request: the content of messages that we could not decrypt. */
export async function receiveResentMessages(
  { peerDataOperationRequestResponseMessage: response }: proto.Message.ProtocolMessage,
  { context }: Processing,
): Promise<void> {
  const { logger, ev } = context
  const { stanzaId, peerDataOperationResult } = response ?? {}
  const requestId = stanzaId ?? undefined
  for (const result of peerDataOperationResult ?? []) {
    try {
      const message = await resentMessage(result, context)
      if (!message) continue
      logger.debug({ msgId: message.key.id, requestId }, 'received placeholder resend')
      ev.emit('messages.upsert', { messages: [message], type: 'notify', requestId })
    } catch (err) {
      logger.warn({ err, stanzaId }, 'failed to decode placeholder resend response')
    }
  }
}

async function resentMessage(
  { placeholderMessageResendResponse }: Result,
  context: Processing['context'],
): Promise<WAMessage | undefined> {
  const bytes = placeholderMessageResendResponse?.webMessageInfoBytes
  if (!bytes?.length) return undefined
  const resent = proto.WebMessageInfo.decode(bytes)
  const id = resent.key?.id
  if (!id) throw new Error('a resent message without an id')

  const placeholder = await takePlaceholder(context, id)
  if (typeof placeholder !== 'object') return resent as WAMessage
  // Keep the stanza's metadata, such as the sender's alternate JID, which the phone doesn't resend
  const { message, messageTimestamp } = resent
  return Object.assign(placeholder, { message }, messageTimestamp && { messageTimestamp })
}

/** Never rejects: a cache that fails costs the stanza's metadata, not the message. */
async function takePlaceholder(
  { placeholderResendCache, logger }: Processing['context'],
  id: string,
): Promise<WAMessage | true | undefined> {
  try {
    const placeholder = await placeholderResendCache.get<WAMessage | true>(id)
    await placeholderResendCache.del(id)
    return placeholder
  } catch (error) {
    logger.warn({ error, msgId: id }, 'failed to read the placeholder resend cache')
    return undefined
  }
}
