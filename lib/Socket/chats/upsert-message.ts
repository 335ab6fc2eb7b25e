import { PROCESSABLE_HISTORY_TYPES } from '../../Defaults/constants'
import { SyncState } from '../../Types/chat'
import type { UpsertType, WAMessage } from '../../Types/message'
import { normalizeMessageContent } from '../../Utils/records/message-records'
import { jidNormalizedUser } from '../../WABinary/jid-utils'
import { emit } from '../emit'
import { doAppStateSync, endWaitForHistory, reportHistory } from './initial-sync'
import type { ChatsState } from './state'

/** The one way in for every message, received, sent or made up: the app hears of it, and it takes effect. */
export async function upsertMessage(chats: ChatsState, message: WAMessage, type: UpsertType): Promise<void> {
  const { config, initialSync } = chats
  const { fromMe } = message.key
  emit(chats.core, 'messages.upsert', { messages: [message], type })
  learnPushName(chats, message)

  // Only the own phone sends history; anyone could write a message that looks like it
  const notification = fromMe
    ? normalizeMessageContent(message.message)?.protocolMessage?.historySyncNotification
    : undefined
  const isWanted =
    !!notification &&
    config.shouldSyncHistoryMessage(notification) &&
    PROCESSABLE_HISTORY_TYPES.some(type => type === notification.syncType)
  if (isWanted) reportHistory(chats, notification)
  if (notification) endWaitForHistory(chats, isWanted)

  const processing = chats.processMessage(message, { shouldProcessHistoryMsg: isWanted })
  await Promise.all([processing, isWanted && doAppStateSync(chats, processing)])

  const broughtKeys = fromMe && message.message?.protocolMessage?.appStateSyncKeyShare
  if (broughtKeys && initialSync.syncState === SyncState.Syncing) {
    config.logger.info('App state sync key arrived, triggering app state sync')
    await doAppStateSync(chats)
  }
}

/** Messages tell how their author wants to be called. */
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
