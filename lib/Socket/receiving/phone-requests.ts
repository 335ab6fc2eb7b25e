import { proto } from '../../../ZIZidur'
import type { WAMessage, WAMessageKey } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { makeQuota } from '../../Utils/common/quota'
import { pause } from '../../Utils/common/waiting'
import { jidNormalizedUser } from '../../WABinary/jid-utils'
import { authorOf } from './stanza-limits'
import type { ReceivingState } from './state'

const { HISTORY_SYNC_ON_DEMAND, PLACEHOLDER_MESSAGE_RESEND } = proto.Message.PeerDataOperationRequestType

/** Grace period in which the message may still arrive without a request. */
const GRACE_PERIOD_MS = 2000
/** After this long without a response the phone is presumed offline, and the request may be repeated. */
const RESPONSE_TIMEOUT_MS = 8000

/** Limits requests: anyone can trigger one with an empty message, and each delays our own outgoing messages. */
export const newPhoneRequestQuota = () => makeQuota(96)

/** Requests a chat's older messages from our phone; they arrive as a history sync. Returns the request id. */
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
 * Asks our phone for the content of a message that arrived without it. `known` is cached to fill in what the response
 * lacks. Returns the request id; "RESOLVED" if the message arrived meanwhile; or `undefined` if it was already
 * requested, the quota is used up or the socket has ended.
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

  let responseTimeout = Promise.resolve()
  try {
    await requested.set(id, known ?? true)
    if (!(await pause(GRACE_PERIOD_MS, ended))) return undefined
    if (!(await requested.get(id))) {
      logger.debug({ messageKey }, 'message received while resend requested')
      return 'RESOLVED'
    }
    responseTimeout = expireRequest().catch(error => inner.onUnexpectedError(error, 'expiring a placeholder resend'))
    return await inner.sendPeerDataOperationMessage({
      peerDataOperationRequestType: PLACEHOLDER_MESSAGE_RESEND,
      placeholderMessageResendRequest: [{ messageKey: { remoteJid, fromMe, id, participant } }],
    })
  } finally {
    // Released at the timeout, not on the response: a fast phone would otherwise let a flood through
    void responseTimeout.finally(release)
  }

  async function expireRequest(): Promise<void> {
    if (!(await pause(RESPONSE_TIMEOUT_MS, ended)) || !(await requested.get(id))) return
    logger.debug({ messageKey }, 'PDO message without response after 8 seconds. Phone possibly offline')
    await requested.del(id)
  }
}
