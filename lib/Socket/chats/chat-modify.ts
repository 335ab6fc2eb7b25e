import type { proto } from '../../../ZIZidur'
import type { ChatModification } from '../../Types/chat'
import { chatModificationToAppPatch } from '../../Utils/chat-utils'
import { appPatch } from './app-patch'
import type { ChatsState } from './state'

type Given<Kind extends keyof ChatModification> = NonNullable<ChatModification[Kind]>

/** The members that change a chat, a contact, a label or a setting on all devices of the account. */
export function chatModifications(chats: ChatsState) {
  const chatModify = async (mod: ChatModification, jid: string): Promise<void> =>
    appPatch(chats, chatModificationToAppPatch(mod, jid))
  const accountModify = (mod: ChatModification) => chatModify(mod, '')

  return {
    chatModify,
    /** Only the first of `messages` is used. */
    star: (jid: string, messages: Given<'star'>['messages'], star: boolean) =>
      chatModify({ star: { messages, star } }, jid),

    addOrEditContact: (jid: string, contact: proto.SyncActionValue.ContactAction) => chatModify({ contact }, jid),
    removeContact: (jid: string) => chatModify({ contact: null }, jid),

    addLabel: (jid: string, label: Given<'addLabel'>) => chatModify({ addLabel: { ...label } }, jid),
    addChatLabel: (jid: string, labelId: string) => chatModify({ addChatLabel: { labelId } }, jid),
    removeChatLabel: (jid: string, labelId: string) => chatModify({ removeChatLabel: { labelId } }, jid),
    addMessageLabel: (jid: string, messageId: string, labelId: string) =>
      chatModify({ addMessageLabel: { messageId, labelId } }, jid),
    removeMessageLabel: (jid: string, messageId: string, labelId: string) =>
      chatModify({ removeMessageLabel: { messageId, labelId } }, jid),

    addOrEditQuickReply: (quickReply: Given<'quickReply'>) => accountModify({ quickReply }),
    removeQuickReply: (timestamp: string) => accountModify({ quickReply: { timestamp, deleted: true } }),
    updateProfileName: (name: string) => accountModify({ pushNameSetting: name }),
    updateDisableLinkPreviewsPrivacy: (isPreviewsDisabled: boolean) =>
      accountModify({ disableLinkPreviews: { isPreviewsDisabled } }),
  }
}
