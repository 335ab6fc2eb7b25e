import { expect, test, vi } from 'vitest'
import type { ChatModification } from '../../Types/chat'
import { chatModificationToAppPatch } from './chat-modifications'

vi.setSystemTime(5000)

const key = { remoteJid: 'J', id: 'M', fromMe: true }
const lastMessages = [
  { key, messageTimestamp: 3 },
  { key, messageTimestamp: 4 },
]
const messageRange = { lastMessageTimestamp: 4, messages: lastMessages }
const label = { labelId: '7', messageId: 'M' }
const on = { labelAssociationAction: { labeled: true } }
const off = { labelAssociationAction: { labeled: false } }

// biome-ignore format: a table
test.each<[ChatModification, string, string, number, string, object]>([
  [{ mute: 9, archive: true }, 'SET', 'regular_high', 2, 'mute J', { muteAction: { muted: true, muteEndTimestamp: 9 } }],
  [{ mute: null }, 'SET', 'regular_high', 2, 'mute J', { muteAction: { muted: false } }],
  [{ archive: true, lastMessages }, 'SET', 'regular_low', 3, 'archive J', { archiveChatAction: { archived: true, messageRange } }],
  [{ archive: false }, 'SET', 'regular_low', 3, 'archive J', { archiveChatAction: { archived: false } }],
  [{ markRead: false, lastMessages: [] }, 'SET', 'regular_low', 3, 'markChatAsRead J', { markChatAsReadAction: { read: false, messageRange: {} } }],
  [{ deleteForMe: { key, timestamp: 3, deleteMedia: true } }, 'SET', 'regular_high', 3, 'deleteMessageForMe J M 1 0', { deleteMessageForMeAction: { deleteMedia: true, messageTimestamp: 3 } }],
  [{ clear: false, lastMessages: messageRange }, 'SET', 'regular_high', 6, 'clearChat J 1 0', { clearChatAction: { messageRange } }],
  [{ pin: true }, 'SET', 'regular_low', 5, 'pin_v1 J', { pinAction: { pinned: true } }],
  [{ contact: { fullName: 'Dan' } }, 'SET', 'critical_unblock_low', 2, 'contact J', { contactAction: { fullName: 'Dan' } }],
  [{ contact: null }, 'REMOVE', 'critical_unblock_low', 2, 'contact J', { contactAction: {} }],
  [{ disableLinkPreviews: undefined }, 'SET', 'regular', 8, 'setting_disableLinkPreviews', { privacySettingDisableLinkPreviewsAction: {} }],
  [{ star: { messages: [{ id: 'N' }, key], star: true } }, 'SET', 'regular_low', 2, 'star J N 0 0', { starAction: { starred: true } }],
  [{ delete: false, lastMessages }, 'SET', 'regular_high', 6, 'deleteChat J 1', { deleteChatAction: { messageRange } }],
  [{ pushNameSetting: 'Ann' }, 'SET', 'critical_block', 1, 'setting_pushName', { pushNameSetting: { name: 'Ann' } }],
  [{ quickReply: { shortcut: 'hi' } }, 'SET', 'regular', 2, 'quick_reply 5', { quickReplyAction: { count: 0, deleted: false, keywords: [], message: '', shortcut: 'hi' } }],
  [{ addLabel: { id: '7', name: 'Yes', color: 1, predefinedId: 2, deleted: true } }, 'SET', 'regular', 3, 'label_edit 7', { labelEditAction: { name: 'Yes', color: 1, predefinedId: 2, deleted: true } }],
  [{ addChatLabel: label }, 'SET', 'regular', 3, 'label_jid 7 J', on],
  [{ removeChatLabel: label }, 'SET', 'regular', 3, 'label_jid 7 J', off],
  [{ addMessageLabel: label }, 'SET', 'regular', 3, 'label_message 7 J M 0 0', on],
  [{ removeMessageLabel: label }, 'SET', 'regular', 3, 'label_message 7 J M 0 0', off],
])('%O is encoded as a %s in %s, API version %i, index "%s"', (mod, operation, type, apiVersion, index, action) => {
  expect(chatModificationToAppPatch(mod, 'J')).toEqual({
    type,
    apiVersion,
    operation: operation === 'SET' ? 0 : 1,
    index: index.split(' '),
    syncAction: { ...action, timestamp: 5000 },
  })
})

const archive = (message: object) => ({ archive: true, lastMessages: [{ key, messageTimestamp: 3, ...message }] })

test.each<[ChatModification, string, number]>([
  [archive({ key: { id: 'M' } }), 'Incomplete key', 400],
  [archive({ key: { ...key, fromMe: false } }), 'Expected not from me message to have participant', 400],
  [archive({ messageTimestamp: 0 }), 'Missing timestamp in last message list', 400],
  [{ star: { messages: [], star: true } }, 'Incomplete star modification', 400],
  [{ addLabel: { id: 7 as never } }, 'Incomplete label_edit modification', 400],
  [{ lastMessages: [] }, 'not supported', 500],
])('%j fails with "%s"', (mod, message, statusCode) => {
  expect(() => chatModificationToAppPatch(mod, '1@g.us')).toThrow(
    expect.objectContaining({ message, output: { statusCode } }),
  )
})

test("a message range holds the participants' addresses without the device number", () => {
  const { syncAction } = chatModificationToAppPatch(archive({ key: { ...key, participant: '2:3@c.us' } }), '1@g.us')
  expect(syncAction.archiveChatAction?.messageRange?.messages?.[0]?.key?.participant).toBe('2@s.whatsapp.net')
})
