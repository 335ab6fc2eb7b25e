import { proto } from '../../../ZIZidur'
import type { AppPatch, ChatModification, CollectionName, LastMessages } from '../../Types/chat'
import { LabelAssociationType } from '../../Types/label'
import type { LastMessage } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { isJidGroup, jidNormalizedUser } from '../../WABinary/jid-utils'
import { toNumber, unixTimestampSeconds } from '../common/numbers'

/** Builds the app-state patch for a modification. The first key below that `mod` has decides, whatever its value. */
export function chatModificationToAppPatch(mod: ChatModification, jid: string): AppPatch {
  const range = () => ({ messageRange: getMessageRange(mod.lastMessages, jid) })

  if ('mute' in mod) {
    const muteAction = { muted: !!mod.mute, muteEndTimestamp: mod.mute || undefined }
    return set('regular_high', 2, ['mute', jid], { muteAction })
  }
  if ('archive' in mod) {
    return set('regular_low', 3, ['archive', jid], { archiveChatAction: { archived: !!mod.archive, ...range() } })
  }
  if ('markRead' in mod) {
    return set('regular_low', 3, ['markChatAsRead', jid], { markChatAsReadAction: { read: mod.markRead, ...range() } })
  }
  if ('deleteForMe' in mod) {
    const { key, timestamp, deleteMedia } = mod.deleteForMe ?? {}
    const deleteMessageForMeAction = { deleteMedia, messageTimestamp: timestamp }
    return set('regular_high', 3, ['deleteMessageForMe', ...messageIndex(jid, key)], { deleteMessageForMeAction })
  }
  // The "1" clears starred messages too
  if ('clear' in mod) return set('regular_high', 6, ['clearChat', jid, '1', '0'], { clearChatAction: range() })
  if ('pin' in mod) return set('regular_low', 5, ['pin_v1', jid], { pinAction: { pinned: !!mod.pin } })
  if ('contact' in mod) {
    const patch = set('critical_unblock_low', 2, ['contact', jid], { contactAction: mod.contact ?? {} })
    return mod.contact ? patch : { ...patch, operation: proto.SyncdMutation.SyncdOperation.REMOVE }
  }
  if ('disableLinkPreviews' in mod) {
    const privacySettingDisableLinkPreviewsAction = mod.disableLinkPreviews ?? {}
    return set('regular', 8, ['setting_disableLinkPreviews'], { privacySettingDisableLinkPreviewsAction })
  }
  if ('star' in mod) {
    const { messages, star } = mod.star ?? {}
    return set('regular_low', 2, ['star', ...messageIndex(jid, messages?.[0])], { starAction: { starred: !!star } })
  }
  if ('delete' in mod) return set('regular_high', 6, ['deleteChat', jid, '1'], { deleteChatAction: range() })
  if ('pushNameSetting' in mod) {
    return set('critical_block', 1, ['setting_pushName'], { pushNameSetting: { name: mod.pushNameSetting } })
  }
  if ('quickReply' in mod) {
    const { shortcut, message, deleted, timestamp } = mod.quickReply ?? {}
    return set('regular', 2, ['quick_reply', timestamp || `${unixTimestampSeconds()}`], {
      quickReplyAction: {
        count: 0,
        deleted: !!deleted,
        keywords: [],
        message: message || '',
        shortcut: shortcut || '',
      },
    })
  }
  if ('addLabel' in mod) {
    const { id, name, color, predefinedId, deleted } = mod.addLabel ?? {}
    return set('regular', 3, ['label_edit', id], { labelEditAction: { name, color, predefinedId, deleted } })
  }
  if ('addChatLabel' in mod) return labelChat(jid, mod.addChatLabel, true)
  if ('removeChatLabel' in mod) return labelChat(jid, mod.removeChatLabel, false)
  if ('addMessageLabel' in mod) return labelMessage(jid, mod.addMessageLabel, true)
  if ('removeMessageLabel' in mod) return labelMessage(jid, mod.removeMessageLabel, false)
  throw new StatusError('not supported')
}

function set(type: CollectionName, apiVersion: number, index: unknown[], action: proto.SyncActionValue): AppPatch {
  // JSON would write a missing part as null, and that index would be synced to every device of the account
  if (!index.every(part => typeof part === 'string')) throw badInput(`Incomplete ${index[0]} modification`)
  const operation = proto.SyncdMutation.SyncdOperation.SET
  return { syncAction: { ...action, timestamp: Date.now() }, index, type, apiVersion, operation }
}

const messageIndex = (jid: string, key: { id?: string | null; fromMe?: boolean | null } | undefined) => [
  jid,
  key?.id,
  key?.fromMe ? '1' : '0',
  '0',
]

/** A label is taken off by setting the association to false, not by removing its record. */
const associate = (index: unknown[], labeled: boolean) =>
  set('regular', 3, index, { labelAssociationAction: { labeled } })

const labelChat = (jid: string, label: ChatModification['addChatLabel'], labeled: boolean) =>
  associate([LabelAssociationType.Chat, label?.labelId, jid], labeled)

const labelMessage = (jid: string, label: ChatModification['addMessageLabel'], labeled: boolean) =>
  associate([LabelAssociationType.Message, label?.labelId, jid, label?.messageId, '0', '0'], labeled)

/** The range of messages that an action covers. Validates a list, and normalises its participant JIDs in place. */
function getMessageRange(
  lastMessages: LastMessages | undefined,
  jid: string,
): proto.SyncActionValue.SyncActionMessageRange | undefined {
  if (!Array.isArray(lastMessages)) return lastMessages
  for (const message of lastMessages) prepareForRange(message, jid)
  return {
    lastMessageTimestamp: lastMessages.at(-1)?.messageTimestamp,
    messages: lastMessages.length ? lastMessages : undefined,
  }
}

function prepareForRange(message: LastMessage, jid: string): void {
  const { key, messageTimestamp } = message
  if (!key?.id || !key.remoteJid) throw badInput('Incomplete key', message)
  if (isJidGroup(jid) && !key.fromMe && !key.participant) {
    throw badInput('Expected not from me message to have participant', message)
  }
  if (!toNumber(messageTimestamp)) throw badInput('Missing timestamp in last message list', message)
  if (key.participant) key.participant = jidNormalizedUser(key.participant)
}

const badInput = (text: string, data?: unknown) => new StatusError(text, { statusCode: 400, data })
