import { PROCESSABLE_HISTORY_TYPES } from '../../Defaults/constants'
import { SyncState } from '../../Types/chat'
import type { UpsertType, WAMessage } from '../../Types/message'
import { normalizeMessageContent } from '../../Utils/records/message-records'
import { jidNormalizedUser } from '../../WABinary/jid-utils'
import { emit } from '../emit'
import { doAppStateSync, emitHistoryStatus, endWaitForHistory } from './initial-sync'
import type { ChatsState } from './state'

/** The entry point for every message, received, sent or synthesised: emits "messages.upsert", then processes it. */
export async function upsertMessage(chats: ChatsState, message: WAMessage, type: UpsertType): Promise<void> {
  const { config, initialSync } = chats
  const { fromMe } = message.key
  emit(chats.core, 'messages.upsert', { messages: [message], type })
  learnPushName(chats, message)

  // Only our own phone sends history; anyone else could forge the notification
  const notification = fromMe
    ? normalizeMessageContent(message.message)?.protocolMessage?.historySyncNotification
    : undefined
  const isWanted =
    !!notification &&
    config.shouldSyncHistoryMessage(notification) &&
    PROCESSABLE_HISTORY_TYPES.some(type => type === notification.syncType)
  if (isWanted) emitHistoryStatus(chats, notification)
  if (notification) endWaitForHistory(chats, isWanted)

  const processing = chats.processMessage(message, { shouldProcessHistoryMsg: isWanted })
  await Promise.all([processing, isWanted && doAppStateSync(chats, processing)])

  const sharesKeys = fromMe && message.message?.protocolMessage?.appStateSyncKeyShare
  if (sharesKeys && initialSync.syncState === SyncState.Syncing) {
    config.logger.info('App state sync key arrived, triggering app state sync')
    await doAppStateSync(chats)
  }
}

/** Updates the author's push name, or our own, from a message. */
function learnPushName(chats: ChatsState, { key, pushName, verifiedBizName }: WAMessage): void {
  const { me } = chats.core.authState.creds
  if (!pushName) return
  if (!key.fromMe) {
    const id = jidNormalizedUser(key.participant || key.remoteJid)
    emit(chats.core, 'contacts.update', [{ id, notify: pushName, verifiedName: verifiedBizName ?? undefined }])
  } else if (me && me.name !== pushName) {
    emit(chats.core, 'creds.update', { me: { ...me, name: pushName } })
  }
}
