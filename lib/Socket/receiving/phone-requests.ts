import { proto } from '../../../ZIZidur'
import type { WAMessage, WAMessageKey } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { pause } from '../../Utils/common/waiting'
import type { ReceivingState } from './state'

const { HISTORY_SYNC_ON_DEMAND, PLACEHOLDER_MESSAGE_RESEND } = proto.Message.PeerDataOperationRequestType

/** How long a message may still arrive by itself. */
const WAIT_BEFORE_ASKING_MS = 2000
/** A phone that says nothing for so long is offline, and may be asked again. */
const ANSWER_LIMIT_MS = 8000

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
 * answer. Gives the id of the request, "RESOLVED" when the message came meanwhile, nothing when it was asked for before.
 */
export async function requestPlaceholderResend(
  { inner, config }: ReceivingState,
  messageKey: WAMessageKey,
  known?: Partial<WAMessage>,
): Promise<string | undefined> {
  const { authState, placeholderResendCache: requested, ended } = inner
  const { logger } = config
  if (!authState.creds.me?.id) throw new StatusError('Not authenticated')
  const id = messageKey.id!
  if (await requested.get(id)) {
    logger.debug({ messageKey }, 'already requested resend')
    return undefined
  }
  await requested.set(id, known ?? true)

  if (!(await pause(WAIT_BEFORE_ASKING_MS, ended))) return undefined
  if (!(await requested.get(id))) {
    logger.debug({ messageKey }, 'message received while resend requested')
    return 'RESOLVED'
  }
  void forgetUnanswered()
  const { remoteJid, fromMe, participant } = messageKey
  return inner.sendPeerDataOperationMessage({
    peerDataOperationRequestType: PLACEHOLDER_MESSAGE_RESEND,
    placeholderMessageResendRequest: [{ messageKey: { remoteJid, fromMe, id, participant } }],
  })

  async function forgetUnanswered(): Promise<void> {
    if (!(await pause(ANSWER_LIMIT_MS, ended)) || !(await requested.get(id))) return
    logger.debug({ messageKey }, 'PDO message without response after 8 seconds. Phone possibly offline')
    await requested.del(id)
  }
}
