import { expect, test } from 'vitest'
import type { proto } from '../../../ZIZidur'
import type { ChatUpdate } from '../../Types/events'
import { makeBufferData } from '../records/event-consolidation'
import { type InitialSyncOptions, processSyncAction } from './sync-actions'

const me = { id: 'me', name: 'Anna' }
const defaultDisappearingMode = { ephemeralExpiration: 60 }

function eventsOf(index: string, value: proto.SyncActionValue, initialSync?: InitialSyncOptions) {
  const events: Record<string, unknown> = {}
  const ev = { emit: (event: string, payload: unknown) => !!Object.assign(events, { [event]: payload }) }
  const settings = initialSync?.accountSettings ?? { unarchiveChats: false, defaultDisappearingMode }
  processSyncAction({ index: index.split(' '), syncAction: { value } }, ev, me, initialSync, undefined, settings)
  return events
}

const PN = '2@s.whatsapp.net'
const key = { remoteJid: 'J', id: 'M', fromMe: true }
const chat = (update: object) => ({ 'chats.update': [{ id: 'J', ...update }] })
const starred = (starred: boolean) => ({ 'messages.update': [{ key, update: { starred } }] })
const setting = (setting: string, value: unknown) => ({ 'settings.update': { setting, value } })

// biome-ignore format: a table
test.each<[string, proto.SyncActionValue, object]>([
  ['mute J', { muteAction: { muted: true, muteEndTimestamp: 9 }, pinAction: {} }, chat({ muteEndTime: 9 })],
  ['mute J', { muteAction: { muted: true } }, chat({ muteEndTime: 0 })],
  ['mute J', { muteAction: { muteEndTimestamp: 9 } }, chat({ muteEndTime: null })],
  ['archive J', { archiveChatAction: { archived: false } }, chat({ archived: false })],
  ['archive J', { archiveChatAction: {} }, chat({})],
  ['archive J', {}, chat({ archived: true })],
  ['unarchive J', {}, chat({ archived: false })],
  ['markChatAsRead J', { markChatAsReadAction: { read: true } }, chat({ unreadCount: 0 })],
  ['markChatAsRead J', { markChatAsReadAction: {} }, chat({ unreadCount: -1 })],
  ['deleteMessageForMe J M 1 0', {}, { 'messages.delete': { keys: [key] } }],
  [`contact ${PN}`, { contactAction: { firstName: 'Dan', username: 'dan', lidJid: '3@lid' } }, { 'contacts.upsert': [{ id: PN, name: 'Dan', username: 'dan', lid: '3@lid', phoneNumber: PN }], 'lid-mapping.update': { lid: '3@lid', pn: PN } }],
  ['contact 3@lid', { contactAction: { fullName: 'Dan Levi', firstName: 'Dan', lidJid: '3@lid', pnJid: PN } }, { 'contacts.upsert': [{ id: '3@lid', name: 'Dan Levi', lid: '3@lid', phoneNumber: PN }] }],
  ['contact', { contactAction: { fullName: 'Dan' } }, {}],
  ['setting_pushName', { pushNameSetting: { name: 'Ann' } }, { 'creds.update': { me: { id: 'me', name: 'Ann' } } }],
  ['setting_pushName', { pushNameSetting: { name: 'Anna' }, pinAction: {} }, {}],
  ['pin_v1 J', { pinAction: { pinned: true }, timestamp: 5000 }, chat({ pinned: 5000 })],
  ['pin_v1 J', { pinAction: {}, timestamp: 5000 }, chat({ pinned: null })],
  ['setting', { unarchiveChatsSetting: { unarchiveChats: true } }, { 'creds.update': { accountSettings: { unarchiveChats: true, defaultDisappearingMode } } }],
  ['star J M 1 0', { starAction: { starred: true } }, starred(true)],
  ['star J M 1 0', { starAction: {} }, starred(false)],
  ['star J M 1', {}, starred(true)],
  ['deleteChat J 1', {}, { 'chats.delete': ['J'] }],
  ['label_edit 7', { labelEditAction: { name: 'Yes', color: 1, deleted: false, predefinedId: 5 } }, { 'labels.edit': { id: '7', name: 'Yes', color: 1, deleted: false, predefinedId: '5' } }],
  ['label_edit 7', { labelEditAction: { predefinedId: 0 } }, { 'labels.edit': { id: '7' } }],
  ['label_jid 7 J', { labelAssociationAction: {} }, { 'labels.association': { type: 'remove', association: { type: 'label_jid', chatId: 'J', labelId: '7' } } }],
  ['label_message 7 J M 0 0', { labelAssociationAction: { labeled: true } }, { 'labels.association': { type: 'add', association: { type: 'label_message', chatId: 'J', messageId: 'M', labelId: '7' } } }],
  ['setting', { localeSetting: { locale: 'he' } }, setting('locale', 'he')],
  ['setting', { localeSetting: { locale: '' }, timeFormatAction: {} }, setting('timeFormat', {})],
  ['pnForLidChat 3@lid', { pnForLidChatAction: { pnJid: PN } }, { 'lid-mapping.update': { lid: '3@lid', pn: PN } }],
  ['pnForLidChat 3@lid', { pnForLidChatAction: {}, statusPrivacy: {} }, {}],
  ['setting', { privacySettingRelayAllCalls: { isEnabled: true } }, setting('privacySettingRelayAllCalls', { isEnabled: true })],
  ['setting', { statusPrivacy: { mode: 1 } }, setting('statusPrivacy', { mode: 1 })],
  ['lock J', { lockChatAction: {} }, { 'chats.lock': { id: 'J', locked: false } }],
  ['setting', { privacySettingDisableLinkPreviewsAction: {} }, setting('disableLinkPreviews', {})],
  ['setting', { notificationActivitySettingAction: { notificationActivitySetting: 2 } }, setting('notificationActivitySetting', 2)],
  ['setting', { notificationActivitySettingAction: { notificationActivitySetting: 0 } }, {}],
  ['lid_contact 3@lid', { lidContactAction: { username: 'dan' } }, { 'contacts.upsert': [{ id: '3@lid', name: 'dan', username: 'dan', lid: '3@lid' }] }],
  ['setting', { privacySettingChannelsPersonalisedRecommendationAction: {} }, setting('channelsPersonalisedRecommendation', {})],
])('maps a sync action to its events: %s %j', (index, value, events) => {
  expect(eventsOf(index, value)).toEqual(events)
})

test('the initial sync deletes no chat, and a read action only clears the manual unread mark', () => {
  const initialSync = { accountSettings: { unarchiveChats: false } }
  expect(eventsOf('deleteChat J 1', { deleteChatAction: {} }, initialSync)).toEqual({})
  const read = eventsOf('markChatAsRead J', { markChatAsReadAction: { read: true } }, initialSync)
  expect(read).toMatchObject(chat({ unreadCount: null }))
})

test.each([
  [true, { lastMessageTimestamp: 9, lastSystemMessageTimestamp: 10 }, false],
  [true, { lastSystemMessageTimestamp: 10 }, true],
  [false, { lastMessageTimestamp: 9 }, true],
])(
  'does an archive action still apply after a message at 10? unarchiveChats %s, range %j: %s',
  (flag, messageRange, holds) => {
    const initialSync = { accountSettings: { unarchiveChats: !flag } }
    eventsOf('setting', { unarchiveChatsSetting: { unarchiveChats: flag } }, initialSync)
    const events = eventsOf('archive J', { archiveChatAction: { archived: true, messageRange } }, initialSync)
    const [{ conditional }] = events['chats.update'] as [Required<ChatUpdate>]

    const buffered = makeBufferData()
    expect(conditional(buffered)).toBeUndefined()
    buffered.chatUpserts.set('J', { lastMessageRecvTimestamp: 10 })
    expect(conditional(buffered)).toBe(holds)
  },
)
