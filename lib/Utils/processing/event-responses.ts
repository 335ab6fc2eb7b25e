import type { proto } from '../../../ZIZidur'
import type { WAMessageKey } from '../../Types/message'
import { jidNormalizedUser } from '../../WABinary/jid-utils'
import { getAuthorJids } from '../common/generics'
import { addressesOf } from '../keys/addresses'
import type { Processing } from './context'
import { decryptEventResponse, type EventContext } from './secret-answers'
import type { EventAnswer } from './tallies'

/** Decrypts an event response with the secret of the event message, and emits it as an update of that message. */
export async function receiveEventResponse(
  sealed: proto.Message.EncEventResponseMessage,
  { message: { key }, context }: Processing,
): Promise<void> {
  const { logger, getMessage, ev } = context
  const target = sealed.eventCreationMessageKey ?? {}
  const chat = await allAddresses([key.remoteJid, key.remoteJidAlt], context)
  const eventKey = { ...target, remoteJidAlt: chat.find(jid => jid !== target.remoteJid) }
  const about = { creationMsgKey: eventKey }
  const created = await getMessage(eventKey)
  if (!created) return logger.warn(about, 'event creation message not found, cannot decrypt response')
  const secret = created.messageContextInfo?.messageSecret
  if (!secret) return logger.warn(about, 'event response: missing messageSecret for decryption')

  try {
    const responders = await authorAddresses(key, context)
    const creators = await authorAddresses(eventKey, context)
    const event = { eventMsgId: eventKey.id ?? '', eventEncKey: secret }
    const response = openWithAny(
      sealed,
      creators.flatMap(eventCreatorJid =>
        responders.map(responderJid => ({ ...event, eventCreatorJid, responderJid })),
      ),
    )
    const answer: EventAnswer & { senderTimestampMs: typeof response.timestampMs } = {
      eventResponseMessageKey: key,
      senderTimestampMs: response.timestampMs,
      response,
      eventResponseMessage: response,
    }
    ev.emit('messages.update', [{ key: eventKey, update: { eventResponses: [answer] } }])
  } catch (err) {
    logger.warn({ err, ...about }, 'failed to decrypt event response')
  }
}

/** The guest's device may have used either address of the guest, and either of the event's author. */
function openWithAny(
  sealed: proto.Message.EncEventResponseMessage,
  candidates: EventContext[],
): proto.Message.EventResponseMessage {
  let failure: unknown
  for (const candidate of candidates) {
    try {
      return decryptEventResponse(sealed, candidate)
    } catch (error) {
      failure = error
    }
  }
  throw failure
}

const authorAddresses = (key: WAMessageKey, context: Processing['context']): Promise<string[]> =>
  allAddresses(key.fromMe ? [context.creds.me?.id, context.creds.me?.lid] : getAuthorJids(key), context)

/** These JIDs and their stored PN or LID counterparts, without devices. */
async function allAddresses(
  jids: (string | null | undefined)[],
  { signalRepository }: Processing['context'],
): Promise<string[]> {
  const found = await Promise.all(jids.map(jid => (jid ? addressesOf(jid, signalRepository) : [])))
  return [...new Set(found.flat().map(jidNormalizedUser))]
}
