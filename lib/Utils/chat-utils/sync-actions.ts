/*
 * Turns one decoded app state mutation into events on the emitter. `processSyncAction` splits the
 * mutation into its index and its action value, and the first matching branch emits the result, so
 * nothing is returned. Chat changes go through `updateChat`, which during the initial sync
 * attaches a condition that the event buffer can check once it knows the chat. The only state
 * written here is the caller's `accountSettings` object, and only during the initial sync: archive
 * mutations processed later with that object then follow the new setting.
 */
import type { proto } from '../../../ZIZidur'
import type { AccountSettings, Me } from '../../Types/auth'
import type { Chat } from '../../Types/chat'
import type { ChatUpdate, EventEmitter } from '../../Types/events'
import { type Label, type LabelAssociation, LabelAssociationType } from '../../Types/label'
import type { Logger } from '../../Types/logger'
import { toNumber } from '../common/numbers'
import { emitSyncActionResults, namesOfContact, processContactAction } from '../sync-action-utils'
import type { AppStateMutation } from './decode-mutations'

/** Passed during the initial sync only. */
export interface InitialSyncOptions {
  /** The live object in the credentials; it is updated in place. */
  accountSettings: AccountSettings
  /** History chats already flushed from the event buffer. A conditional update would wait for them for ever. */
  deliveredChats?: ReadonlyMap<string, Pick<Chat, 'lastMessageRecvTimestamp'>>
}

type MessageRange = proto.SyncActionValue.SyncActionMessageRange

/**
 * Emits the events for one mutation. The first match decides; some kinds match by their index alone. `accountSettings`
 * are the current ones, which 'creds.update' must carry whole when one of them changes.
 */
export function processSyncAction(
  mutation: AppStateMutation,
  ev: Pick<EventEmitter, 'emit'>,
  me: Me | undefined,
  initialSync?: InitialSyncOptions,
  logger?: Logger,
  accountSettings = initialSync?.accountSettings,
): void {
  // The index is whatever JSON another device wrote
  const isList = Array.isArray(mutation.index)
  // An index that isn't an array leaves both the index and the action empty, so no branch matches
  // and the mutation ends in the debug log.
  const index = isList ? mutation.index : []
  const action = (isList && mutation.syncAction.value) || {}
  // The cast checks nothing: any of these may be undefined. For label edits and associations the
  // second element is a label's id, not a chat's.
  const [kind, id, messageId, fromMe] = index as [string, string, string?, string?]
  logger?.trace({ kind, id, initialSync: !!initialSync }, 'processing sync action')

  // Only the string '1' means an own message; anything else, or no fourth element, gives false.
  const key = { remoteJid: id, id: messageId, fromMe: fromMe === '1' }
  // The condition is spread last. Outside the initial sync it is an empty object and adds nothing.
  const updateChat = (update: ChatUpdate, range?: MessageRange | null) =>
    ev.emit('chats.update', [{ id, ...update, ...getChatUpdateConditional(id, range, initialSync) }])
  const updateSetting = (setting: string, value: unknown) => ev.emit('settings.update', { setting, value })

  if (action.muteAction) {
    const { muted, muteEndTimestamp } = action.muteAction
    // Null clears the mute, whatever end time the action still carries.
    updateChat({ muteEndTime: muted ? toNumber(muteEndTimestamp) : null })
  } else if (action.archiveChatAction || kind === 'archive' || kind === 'unarchive') {
    // Without an action value the index decides: 'archive' gives true and 'unarchive' false, and
    // there is no range to compare with.
    const { archived, messageRange } = action.archiveChatAction ?? { archived: kind === 'archive' }
    // The action can be stale only if new messages unarchive chats
    updateChat({ archived }, accountSettings?.unarchiveChats ? messageRange : undefined)
  } else if (action.markChatAsReadAction) {
    const { read, messageRange } = action.markChatAsReadAction
    // A read chat gets 0 in a live update but null in the initial sync. An unread one gets -1 in
    // both, which is a marker and not a count.
    const whenRead = initialSync ? null : 0
    updateChat({ unreadCount: read ? whenRead : -1 }, messageRange)
  } else if (action.deleteMessageForMeAction || kind === 'deleteMessageForMe') {
    // The key comes from the index alone, so this works for a mutation without an action value.
    ev.emit('messages.delete', { keys: [key] })
  } else if (action.contactAction) {
    emitSyncActionResults(ev, processContactAction(action.contactAction, id, logger))
  } else if (action.pushNameSetting) {
    const { name } = action.pushNameSetting
    // `me` is spread so that its other fields survive. An empty or unchanged name emits nothing.
    if (name && me && name !== me.name) ev.emit('creds.update', { me: { ...me, name } })
  } else if (action.pinAction) {
    // The pin is stored as the action's own timestamp, not as a flag; null unpins.
    updateChat({ pinned: action.pinAction.pinned ? toNumber(action.timestamp) : null })
  } else if (action.unarchiveChatsSetting) {
    const unarchiveChats = !!action.unarchiveChatsSetting.unarchiveChats
    // Must change the live object itself, as a copy would leave later archive mutations in the
    // same sync reading the old setting.
    if (initialSync) initialSync.accountSettings.unarchiveChats = unarchiveChats
    logger?.info(`archive setting updated => '${action.unarchiveChatsSetting.unarchiveChats}'`)
    ev.emit('creds.update', { accountSettings: { ...accountSettings, unarchiveChats } })
  } else if (action.starAction || kind === 'star') {
    // `===` binds tighter than `??`, so the index counts only if the action has no `starred`. For
    // ['star', chat, 'ABC', '1', '0'] without an action, the key is an own message and `starred`
    // is false.
    ev.emit('messages.update', [{ key, update: { starred: action.starAction?.starred ?? index.at(-1) === '1' } }])
  } else if (action.deleteChatAction || kind === 'deleteChat') {
    // The kind is matched even when nothing is emitted, so a deletion in the initial sync is not
    // logged as unprocessable.
    if (!initialSync) ev.emit('chats.delete', [id])
  } else if (action.labelEditAction) {
    const { name, color, deleted, predefinedId } = action.labelEditAction
    ev.emit('labels.edit', {
      id,
      name,
      color,
      deleted,
      predefinedId: predefinedId ? `${predefinedId}` : undefined,
    } as Label)
  } else if (action.labelAssociationAction) {
    const type = action.labelAssociationAction.labeled ? 'add' : 'remove'
    // Takes the raw index, because its elements mean something else here than in `key`.
    ev.emit('labels.association', { type, association: labelAssociationOf(index) })
  } else if (action.localeSetting?.locale) {
    // The condition tests the nested value: an empty locale does not match and falls through to
    // the later branches.
    updateSetting('locale', action.localeSetting.locale)
  } else if (action.timeFormatAction) {
    updateSetting('timeFormat', action.timeFormatAction)
  } else if (action.pnForLidChatAction) {
    const { pnJid } = action.pnForLidChatAction
    // The index holds the LID and the action the phone number's JID. Without the latter there is
    // nothing to map.
    if (pnJid) ev.emit('lid-mapping.update', { lid: id, pn: pnJid })
  } else if (action.privacySettingRelayAllCalls) {
    updateSetting('privacySettingRelayAllCalls', action.privacySettingRelayAllCalls)
  } else if (action.statusPrivacy) {
    updateSetting('statusPrivacy', action.statusPrivacy)
  } else if (action.lockChatAction) {
    ev.emit('chats.lock', { id, locked: !!action.lockChatAction.locked })
  } else if (action.privacySettingDisableLinkPreviewsAction) {
    updateSetting('disableLinkPreviews', action.privacySettingDisableLinkPreviewsAction)
  } else if (action.notificationActivitySettingAction?.notificationActivitySetting) {
    updateSetting('notificationActivitySetting', action.notificationActivitySettingAction.notificationActivitySetting)
  } else if (action.lidContactAction) {
    // `lid` follows the spread, so the id from the index wins over any `lid` among the names.
    ev.emit('contacts.upsert', [{ id, ...namesOfContact(action.lidContactAction), lid: id }])
  } else if (action.privacySettingChannelsPersonalisedRecommendationAction) {
    updateSetting('channelsPersonalisedRecommendation', action.privacySettingChannelsPersonalisedRecommendationAction)
  } else {
    logger?.debug({ kind, id }, 'unprocessable update')
  }
}

/**
 * Expects the order kind, label, chat, message. Missing elements become empty strings, and every
 * kind other than the chat one is treated as a message association.
 */
function labelAssociationOf([kind, labelId = '', chatId = '', messageId = '']: string[]): LabelAssociation {
  return kind === LabelAssociationType.Chat
    ? { type: LabelAssociationType.Chat, chatId, labelId }
    : { type: LabelAssociationType.Message, chatId, messageId, labelId }
}

/** During the initial sync an update waits in the event buffer for its chat, which may show it to be stale. */
function getChatUpdateConditional(
  id: string,
  range: MessageRange | null | undefined,
  initialSync: InitialSyncOptions | undefined,
): Pick<ChatUpdate, 'conditional'> {
  if (!initialSync) return {}
  return {
    conditional({ historySets, chatUpserts }) {
      // The first source that has the chat wins. `deliveredChats` comes last, for chats that have
      // already left the buffer.
      const chat = historySets.chats.get(id) ?? chatUpserts.get(id) ?? initialSync.deliveredChats?.get(id)
      // Undefined for an unknown chat leaves the update waiting, whereas false marks it as stale.
      // Without a range a known chat is enough. With a range ending at 100, a chat that last
      // received a message at 100 passes and one at 101 does not; a chat with no such time counts
      // as 0.
      return chat && (!range || isValidPatchBasedOnMessageRange(chat, range))
    },
  }
}

/** True if the chat has received no message since the action. */
const isValidPatchBasedOnMessageRange = (chat: Chat, range: MessageRange): boolean =>
  (toNumber(range.lastMessageTimestamp) || toNumber(range.lastSystemMessageTimestamp)) >=
  (chat.lastMessageRecvTimestamp ?? 0)
