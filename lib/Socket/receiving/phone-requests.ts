import { proto } from '../../../ZIZidur'
import type { WAMessage, WAMessageKey } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { makeQuota } from '../../Utils/common/quota'
import { pause } from '../../Utils/common/waiting'
import { jidNormalizedUser } from '../../WABinary/jid-utils'
import { authorOf } from './stanza-limits'
import type { ReceivingState } from './state'

const { HISTORY_SYNC_ON_DEMAND, PLACEHOLDER_MESSAGE_RESEND } = proto.Message.PeerDataOperationRequestType

/** How long a message may still arrive by itself. */
const WAIT_BEFORE_ASKING_MS = 2000
/** A phone that says nothing for so long is offline, and may be asked again. */
const ANSWER_LIMIT_MS = 8000

/** Anybody can cause a request with an empty message, and each is sent in turn with the account's own messages. */
export const newPhoneRequestQuota = () => makeQuota(96)

/** Asks the own phone for older messages of a chat. They arrive as history. Gives the id of the request. */
export function fetchMessageHistory(
  { inner }: ReceivingState,
  count: number,
  oldestMsgKey: WAMessageKey,
  oldestMsgTimestampMs: number,
): Promise<string> {
  const { remoteJid, id, fromMe } = oldestMsgKey
  return inner.sendPeerDataOperationMessage({
    peerDataOperationRequestType: HISTORY_SYNC_ON_DEMAND,
    historySyncOnDemandRequest: {
      chatJid: remoteJid,
      oldestMsgId: id,
      oldestMsgFromMe: fromMe,
      onDemandMsgCount: count,
      oldestMsgTimestampMs,
    },
  })
}

/**
 * Asks the own phone for the content of a message that came without it. What is known of the message is laid under the
 * answer. Gives the id of the request, "RESOLVED" when the message came meanwhile, and nothing when it was asked for
 * before or too many requests are under way.
 */
export async function requestPlaceholderResend(
  { inner, config, phoneRequests }: ReceivingState,
  messageKey: WAMessageKey,
  known?: Partial<WAMessage>,
): Promise<string | undefined> {
  const { authState, placeholderResendCache: requested, ended } = inner
  const { logger } = config
  if (!authState.creds.me?.id) throw new StatusError('Not authenticated')
  const { remoteJid, fromMe, participant } = messageKey
  const id = messageKey.id!
  if (await requested.get(id)) return void logger.debug({ messageKey }, 'already requested resend')
  const release = phoneRequests.take(jidNormalizedUser(authorOf({ from: remoteJid, participant })))
  if (!release) return void logger.debug({ messageKey }, 'too many requests to the phone are under way')

  let answerLimit = Promise.resolve()
  try {
    await requested.set(id, known ?? true)
    if (!(await pause(WAIT_BEFORE_ASKING_MS, ended))) return undefined
    if (!(await requested.get(id))) {
      logger.debug({ messageKey }, 'message received while resend requested')
      return 'RESOLVED'
    }
    answerLimit = forgetUnanswered()
    return await inner.sendPeerDataOperationMessage({
      peerDataOperationRequestType: PLACEHOLDER_MESSAGE_RESEND,
      placeholderMessageResendRequest: [{ messageKey: { remoteJid, fromMe, id, participant } }],
    })
  } finally {
    // Not at the phone's answer: a quick phone would let a flood through at its own pace
    void answerLimit.finally(release)
  }

  async function forgetUnanswered(): Promise<void> {
    if (!(await pause(ANSWER_LIMIT_MS, ended)) || !(await requested.get(id))) return
    logger.debug({ messageKey }, 'PDO message without response after 8 seconds. Phone possibly offline')
    await requested.del(id)
  }
}
