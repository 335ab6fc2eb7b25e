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
test.each<[ChatModification, string, string, object]>([
  [{ mute: 9, archive: true }, 'regular_high 2 SET', 'mute J', { muteAction: { muted: true, muteEndTimestamp: 9 } }],
  [{ mute: null }, 'regular_high 2 SET', 'mute J', { muteAction: { muted: false } }],
  [{ archive: true, lastMessages }, 'regular_low 3 SET', 'archive J', { archiveChatAction: { archived: true, messageRange } }],
  [{ archive: false }, 'regular_low 3 SET', 'archive J', { archiveChatAction: { archived: false } }],
  [{ markRead: false, lastMessages: [] }, 'regular_low 3 SET', 'markChatAsRead J', { markChatAsReadAction: { read: false, messageRange: {} } }],
  [{ deleteForMe: { key, timestamp: 3, deleteMedia: true } }, 'regular_high 3 SET', 'deleteMessageForMe J M 1 0', { deleteMessageForMeAction: { deleteMedia: true, messageTimestamp: 3 } }],
  [{ clear: false, lastMessages: messageRange }, 'regular_high 6 SET', 'clearChat J 1 0', { clearChatAction: { messageRange } }],
  [{ pin: true }, 'regular_low 5 SET', 'pin_v1 J', { pinAction: { pinned: true } }],
  [{ contact: { fullName: 'Dan' } }, 'critical_unblock_low 2 SET', 'contact J', { contactAction: { fullName: 'Dan' } }],
  [{ contact: null }, 'critical_unblock_low 2 REMOVE', 'contact J', { contactAction: {} }],
  [{ disableLinkPreviews: undefined }, 'regular 8 SET', 'setting_disableLinkPreviews', { privacySettingDisableLinkPreviewsAction: {} }],
  [{ star: { messages: [{ id: 'N' }, key], star: true } }, 'regular_low 2 SET', 'star J N 0 0', { starAction: { starred: true } }],
  [{ delete: false, lastMessages }, 'regular_high 6 SET', 'deleteChat J 1', { deleteChatAction: { messageRange } }],
  [{ pushNameSetting: 'Ann' }, 'critical_block 1 SET', 'setting_pushName', { pushNameSetting: { name: 'Ann' } }],
  [{ quickReply: { shortcut: 'hi' } }, 'regular 2 SET', 'quick_reply 5', { quickReplyAction: { count: 0, deleted: false, keywords: [], message: '', shortcut: 'hi' } }],
  [{ addLabel: { id: '7', name: 'Yes', color: 1, predefinedId: 2, deleted: true } }, 'regular 3 SET', 'label_edit 7', { labelEditAction: { name: 'Yes', color: 1, predefinedId: 2, deleted: true } }],
  [{ addChatLabel: label }, 'regular 3 SET', 'label_jid 7 J', on],
  [{ removeChatLabel: label }, 'regular 3 SET', 'label_jid 7 J', off],
  [{ addMessageLabel: label }, 'regular 3 SET', 'label_message 7 J M 0 0', on],
  [{ removeMessageLabel: label }, 'regular 3 SET', 'label_message 7 J M 0 0', off],
])('%O goes to %s as %s', (mod, place, index, action) => {
  const [type, apiVersion, operation] = place.split(' ')
  expect(chatModificationToAppPatch(mod, 'J')).toEqual({
    type,
    apiVersion: Number(apiVersion),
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

test('a message range holds participants without their device', () => {
  const { syncAction } = chatModificationToAppPatch(archive({ key: { ...key, participant: '2:3@c.us' } }), '1@g.us')
  expect(syncAction.archiveChatAction?.messageRange?.messages?.[0]?.key?.participant).toBe('2@s.whatsapp.net')
})
