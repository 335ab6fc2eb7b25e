import { proto } from '../../../ZIZidur'
import type { Chat } from '../../Types/chat'
import { isLidUser, jidNormalizedUser } from '../../WABinary/jid-utils'
import { toNumber } from '../common/numbers'
import { buildMergedTcTokenIndexWrite, isRegularUser, withTcTokens } from '../keys/tc-token-utils'
import { untilEnded } from '../media/http-download'
import type { Processing } from './context'
import { downloadAndProcessHistorySyncNotification } from './history'

/** Downloads the history chunk that the phone announces, stores its mappings and tokens, and emits it. */
export async function receiveHistory(
  { historySyncNotification: notification }: proto.Message.ProtocolMessage,
  { message, context }: Processing,
): Promise<void> {
  if (!notification) return
  const { creds, ev, signalRepository, logger, options, ended } = context
  const { syncType, chunkOrder, peerDataRequestSessionId } = notification
  const isOnDemand = syncType === proto.HistorySync.HistorySyncType.ON_DEMAND
  const earlier = creds.processedHistoryMessages ?? []
  const isLatest = isOnDemand ? undefined : !earlier.length
  const { key, messageTimestamp } = message
  const process = context.shouldProcessHistoryMsg
  logger.info({ syncType, chunkOrder, process, id: key.id, isLatest }, 'got history notification')
  if (!process) return

  if (!isOnDemand) {
    const processed = { key, messageTimestamp: toNumber(messageTimestamp) }
    ev.emit('creds.update', { processedHistoryMessages: [...earlier, processed] })
  }
  const history = await downloadAndProcessHistorySyncNotification(notification, untilEnded(options, ended), logger)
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

  // One batched lookup, since it may query the service
  const pns = found.map(({ jid }) => jid).filter(jid => !isLidUser(jid))
  const lids = new Map((await signalRepository.lidMapping.getLIDsForPNs(pns))?.map(({ pn, lid }) => [pn, lid]))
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
