import { proto } from '../../../ZIZidur'
import type { ProcessedHistoryMessage } from '../../Types/auth'
import type { Chat } from '../../Types/chat'
import { statusCodeOf } from '../../Types/status-error'
import { isLidUser, jidNormalizedUser } from '../../WABinary/jid-utils'
import { toNumber } from '../common/numbers'
import { buildMergedTcTokenIndexWrite, isRegularUser, withTcTokens } from '../keys/tc-token-utils'
import { abortOnEnd } from '../media/http-download'
import { REUPLOAD_REQUIRED_STATUS } from '../media/message-download'
import { encodeMessage } from '../records/message-plaintext'
import type { Processing } from './context'
import { downloadAndProcessHistorySyncNotification } from './history'

/** The number of logins at which the download of one file is attempted. */
const MAX_TRIES = 3

/**
 * Downloads the history chunk that the phone announces, stores its mappings and tokens, and emits it. The phone
 * announces it only once, so until its file is in, the credentials keep the notification for the next login.
 */
export async function receiveHistory(
  { historySyncNotification: notification }: proto.Message.ProtocolMessage,
  processing: Processing,
): Promise<void> {
  if (!notification) return
  const { message, context } = processing
  const { creds, ev, signalRepository, logger, options, ended } = context
  const { syncType, chunkOrder, peerDataRequestSessionId } = notification
  const isOnDemand = syncType === proto.HistorySync.HistorySyncType.ON_DEMAND
  const earlier = findUnfinished(processing)
  // True for the first notification, even if its file is downloaded only at a later login
  const isLatest = isOnDemand ? undefined : creds.processedHistoryMessages?.[0] === earlier
  const process = context.shouldProcessHistoryMsg
  logger.info({ syncType, chunkOrder, process, id: message.key.id, isLatest }, 'got history notification')
  if (!process) return

  if (!isOnDemand) {
    // Counted before the download: a file that crashes the process must not do so at every login
    const tries = (earlier?.unfinished?.tries ?? 0) + 1
    const canRetry = !notification.initialHistBootstrapInlinePayload?.length && tries < MAX_TRIES
    recordNotification(processing, canRetry ? { message: encodeMessage(message.message!), tries } : undefined)
  }
  const finish = () => findUnfinished(processing) && recordNotification(processing)
  const history = await downloadAndProcessHistorySyncNotification(
    notification,
    abortOnEnd(options, ended),
    logger,
  ).catch(error => {
    if (REUPLOAD_REQUIRED_STATUS.includes(statusCodeOf(error) ?? 0)) finish()
    throw error
  })
  // The account may have been wiped meanwhile
  ended.throwIfAborted()

  const { lidPnMappings, chats } = history
  if (lidPnMappings.length) {
    logger.debug({ count: lidPnMappings.length }, 'processing LID-PN mappings from history sync')
    try {
      await signalRepository.lidMapping.storeLIDPNMappings(lidPnMappings)
    } catch (err) {
      logger.warn({ err }, 'failed to store LID-PN mappings from history sync')
    }
  }
  try {
    await storeTcTokensFromHistorySync(chats, context)
  } catch (err) {
    logger.warn({ err }, 'failed to store tctokens from history sync')
  }
  ev.emit('messaging-history.set', { ...history, isLatest, chunkOrder, peerDataRequestSessionId })
  finish()
}

/** The notification's record, as long as it keeps the message for another try at the next login. */
const findUnfinished = ({ message: { key }, context: { creds } }: Processing) =>
  creds.processedHistoryMessages?.find(({ key: { id }, unfinished }) => unfinished && id === key.id)

/** Records the notification as processed, once: an unfinished record of it is replaced. */
function recordNotification(processing: Processing, unfinished?: ProcessedHistoryMessage['unfinished']): void {
  const { key, messageTimestamp } = processing.message
  const { creds, ev } = processing.context
  const processed = { key, messageTimestamp: toNumber(messageTimestamp), ...(unfinished && { unfinished }) }
  const records = creds.processedHistoryMessages ?? []
  const earlier = findUnfinished(processing)
  ev.emit('creds.update', {
    processedHistoryMessages: earlier
      ? records.map(other => (other === earlier ? processed : other))
      : [...records, processed],
  })
}

/** A new device gets its trusted-contact tokens from the history's chats. Newer stored ones are kept. */
async function storeTcTokensFromHistorySync(
  chats: Chat[],
  { signalRepository, keyStore, logger }: Processing['context'],
): Promise<void> {
  const found = chats.flatMap(({ id, tcToken, tcTokenTimestamp, tcTokenSenderTimestamp }) => {
    const jid = jidNormalizedUser(id)
    const timestamp = toNumber(tcTokenTimestamp)
    const issued = tcTokenSenderTimestamp ? { senderTimestamp: toNumber(tcTokenSenderTimestamp) } : {}
    if (!isRegularUser(jid) || !tcToken?.length || timestamp <= 0) return []
    return [{ jid, token: Buffer.from(tcToken), timestamp, issued }]
  })
  if (!found.length) return

  // One batched lookup, since it may query the service. If that fails, the tokens are stored under the PNs
  const pns = found.map(({ jid }) => jid).filter(jid => !isLidUser(jid))
  const mappings = await signalRepository.lidMapping.getLIDsForPNs(pns).catch(() => null)
  const lids = new Map(mappings?.map(({ pn, lid }) => [pn, lid]))
  const candidates = found.map(({ jid, ...token }) => ({ ...token, storageJid: lids.get(jid) ?? jid }))

  await withTcTokens(keyStore, async () => {
    const rows = await keyStore.get(
      'tctoken',
      candidates.map(({ storageJid }) => storageJid),
    )
    const newer = candidates.filter(({ storageJid, timestamp }) => !(Number(rows[storageJid]?.timestamp) >= timestamp))
    if (!newer.length) return
    logger.debug({ count: newer.length }, 'storing tctokens from history sync')
    const entries = newer.map(({ storageJid, token, timestamp, issued }) => [
      storageJid,
      { ...rows[storageJid], token, timestamp: `${timestamp}`, ...issued },
    ])
    const index = await buildMergedTcTokenIndexWrite(
      keyStore,
      newer.map(({ storageJid }) => storageJid),
    )
    await keyStore.set({ tctoken: { ...Object.fromEntries(entries), ...index } })
  })
}
