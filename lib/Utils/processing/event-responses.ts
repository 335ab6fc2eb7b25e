import type { proto } from '../../../ZIZidur'
import { isLidUser, jidNormalizedUser } from '../../WABinary/jid-utils'
import { getKeyAuthor } from '../common/generics'
import type { MessageProcessingContext, Processing } from './context'
import { decryptEventResponse } from './secret-answers'
import type { EventAnswer } from './tallies'

/** Decrypts a guest's RSVP with the secret of the event message, and emits it as an update of that message. */
export async function receiveEventResponse(
  sealed: proto.Message.EncEventResponseMessage,
  { message, context }: Processing,
): Promise<void> {
  const { creds, logger, getMessage, ev } = context
  const eventKey = sealed.eventCreationMessageKey ?? {}
  const about = { creationMsgKey: eventKey }
  const event = await getMessage(eventKey)
  if (!event) return logger.warn(about, 'event creation message not found, cannot decrypt response')
  const secret = event.messageContextInfo?.messageSecret
  if (!secret) return logger.warn(about, 'event response: missing messageSecret for decryption')

  try {
    const response = decryptEventResponse(sealed, {
      eventCreatorJid: await phoneNumberOf(eventKey.participant || eventKey.remoteJid, context),
      eventMsgId: eventKey.id ?? '',
      eventEncKey: secret,
      responderJid: jidNormalizedUser(getKeyAuthor(message.key, creds.me?.id)),
    })
    const answer: EventAnswer & { senderTimestampMs: typeof response.timestampMs } = {
      eventResponseMessageKey: message.key,
      senderTimestampMs: response.timestampMs,
      response,
      eventResponseMessage: response,
    }
    ev.emit('messages.update', [{ key: eventKey, update: { eventResponses: [answer] } }])
  } catch (err) {
    logger.warn({ err, ...about }, 'failed to decrypt event response')
  }
}

async function phoneNumberOf(
  jid: string | null | undefined,
  { signalRepository }: MessageProcessingContext,
): Promise<string> {
  return jidNormalizedUser(jid && isLidUser(jid) ? await signalRepository.lidMapping.getPNForLID(jid) : jid)
}
