import { proto } from '../../../ZIZidur'
import { aesDecryptGCM, generateMsgSecretKey } from '../common/crypto'

/** A poll vote or an event response, encrypted under the message secret of the poll or event. */
export interface EncryptedAnswer {
  encPayload?: Uint8Array | null
  encIv?: Uint8Array | null
}

/** The JIDs are without device, and PN or LID as the vote was sealed. */
export interface PollContext {
  pollCreatorJid: string
  pollMsgId: string
  /** The message secret of the poll. */
  pollEncKey: Uint8Array
  voterJid: string
}

export interface EventContext {
  eventCreatorJid: string
  eventMsgId: string
  /** The message secret of the event. */
  eventEncKey: Uint8Array
  responderJid: string
}

export const decryptPollVote = (
  vote: EncryptedAnswer,
  { pollCreatorJid, pollMsgId, pollEncKey, voterJid }: PollContext,
): proto.Message.PollVoteMessage =>
  proto.Message.PollVoteMessage.decode(
    openAnswer(vote, {
      modificationType: 'Poll Vote',
      sender: pollCreatorJid,
      messageId: pollMsgId,
      secret: pollEncKey,
      modifier: voterJid,
    }),
  )

export const decryptEventResponse = (
  response: EncryptedAnswer,
  { eventCreatorJid, eventMsgId, eventEncKey, responderJid }: EventContext,
): proto.Message.EventResponseMessage =>
  proto.Message.EventResponseMessage.decode(
    openAnswer(response, {
      modificationType: 'Event Response',
      sender: eventCreatorJid,
      messageId: eventMsgId,
      secret: eventEncKey,
      modifier: responderJid,
    }),
  )

interface Question {
  modificationType: string
  messageId: string
  /** Who sent the poll or event. */
  sender: string
  /** Who votes or responds. */
  modifier: string
  secret: Uint8Array
}

/**
 * Both JIDs go into the key derivation, so they must be in exactly the form that the responder used. If the question or
 * the answer was stored as JSON, its bytes are in base64.
 */
function openAnswer(
  answer: EncryptedAnswer,
  { modificationType, messageId, sender, modifier, secret }: Question,
): Buffer {
  const { encPayload, encIv } = proto.Message.PollEncValue.fromObject(answer)
  const { messageSecret } = proto.MessageContextInfo.fromObject({ messageSecret: secret })
  const key = generateMsgSecretKey(modificationType, messageId, sender, modifier, messageSecret!)
  const bytes = encPayload ?? new Uint8Array()
  return aesDecryptGCM(bytes, key, encIv ?? new Uint8Array(), Buffer.from(`${messageId}\0${modifier}`))
}
