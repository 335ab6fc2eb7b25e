/*
 * Checks which events a sync action turns into, in normal running and during an initial sync.
 * `eventsOf` runs `processSyncAction` with an emitter that records payloads by event name, and
 * small helpers build the expected payloads, so that a table row fits on one line. The last test
 * goes further: it takes the `conditional` callback from an emitted archive update and calls it
 * with buffered data, to see if the archiving outlasts a message. There, the `initialSync` object
 * carries the settings from one call to the next.
 */
import { expect, test } from 'vitest'
import type { proto } from '../../../ZIZidur'
import type { ChatUpdate } from '../../Types/events'
import { makeBufferData } from '../records/event-consolidation'
import { type InitialSyncOptions, processSyncAction } from './sync-actions'

/**
 * The push name rows depend on this name: `Ann` differs from it and gives a `creds.update`, `Anna`
 * is the same and gives no event.
 */
const me = { id: 'me', name: 'Anna' }
/**
 * The row for `unarchiveChats` expects this value in the emitted account settings, which shows
 * that changing one setting keeps the other.
 */
const defaultDisappearingMode = { ephemeralExpiration: 60 }

/**
 * Splits the index at spaces, so `star J M 1 0` becomes five parts and `setting` just one; a part
 * can't itself contain a space.
 */
function eventsOf(index: string, value: proto.SyncActionValue, initialSync?: InitialSyncOptions) {
  // Keyed by event name: different events are kept side by side, as the row with a phone number
  // and LID needs, but a second emit of the same event would replace the first payload.
  const events: Record<string, unknown> = {}
  const ev = { emit: (event: string, payload: unknown) => !!Object.assign(events, { [event]: payload }) }
  // In an initial sync, the settings passed last are the very object in
  // `initialSync.accountSettings`, not a copy. Otherwise the call gets a fresh object with
  // `unarchiveChats` off.
  const settings = initialSync?.accountSettings ?? { unarchiveChats: false, defaultDisappearingMode }
  processSyncAction({ index: index.split(' '), syncAction: { value } }, ev, me, initialSync, undefined, settings)
  return events
}

const PN = '2@s.whatsapp.net'
/**
 * Corresponds to the index parts `J M 1`, where the `1` stands for `fromMe`.
 */
const key = { remoteJid: 'J', id: 'M', fromMe: true }
const chat = (update: object) => ({ 'chats.update': [{ id: 'J', ...update }] })
const starred = (starred: boolean) => ({ 'messages.update': [{ key, update: { starred } }] })
const setting = (setting: string, value: unknown) => ({ 'settings.update': { setting, value } })

// biome-ignore format: a table
test.each<[what: string, index: string, value: proto.SyncActionValue, events: object]>([
  ['muting a chat for a time (a pin action beside it is ignored)', 'mute J', { muteAction: { muted: true, muteEndTimestamp: 9 }, pinAction: {} }, chat({ muteEndTime: 9 })],
  ['muting a chat without an end (the end is 0)', 'mute J', { muteAction: { muted: true } }, chat({ muteEndTime: 0 })],
  ['unmuting a chat', 'mute J', { muteAction: { muteEndTimestamp: 9 } }, chat({ muteEndTime: null })],
  ['unarchiving a chat', 'archive J', { archiveChatAction: { archived: false } }, chat({ archived: false })],
  ['an archive action without a value (neither archived nor unarchived)', 'archive J', { archiveChatAction: {} }, chat({})],
  ['archiving a chat, told by the index alone ("archive")', 'archive J', {}, chat({ archived: true })],
  ['unarchiving a chat, told by the index alone ("unarchive")', 'unarchive J', {}, chat({ archived: false })],
  ['marking a chat as read', 'markChatAsRead J', { markChatAsReadAction: { read: true } }, chat({ unreadCount: 0 })],
  ['marking a chat as unread', 'markChatAsRead J', { markChatAsReadAction: {} }, chat({ unreadCount: -1 })],
  ['deleting a message for me by the index alone', 'deleteMessageForMe J M 1 0', {}, { 'messages.delete': { keys: [key] } }],
  ['naming a contact by phone number, with its LID', `contact ${PN}`, { contactAction: { firstName: 'Dan', username: 'dan', lidJid: '3@lid' } }, { 'contacts.upsert': [{ id: PN, name: 'Dan', username: 'dan', lid: '3@lid', phoneNumber: PN }], 'lid-mapping.update': { lid: '3@lid', pn: PN } }],
  ['naming a contact by LID', 'contact 3@lid', { contactAction: { fullName: 'Dan Levi', firstName: 'Dan', lidJid: '3@lid', pnJid: PN } }, { 'contacts.upsert': [{ id: '3@lid', name: 'Dan Levi', lid: '3@lid', phoneNumber: PN }] }],
  ['a contact action without an address (no event)', 'contact', { contactAction: { fullName: 'Dan' } }, {}],
  ['changing the push name', 'setting_pushName', { pushNameSetting: { name: 'Ann' } }, { 'creds.update': { me: { id: 'me', name: 'Ann' } } }],
  ['an unchanged push name (no event, and a pin action beside it is ignored)', 'setting_pushName', { pushNameSetting: { name: 'Anna' }, pinAction: {} }, {}],
  ['pinning a chat', 'pin_v1 J', { pinAction: { pinned: true }, timestamp: 5000 }, chat({ pinned: 5000 })],
  ['unpinning a chat', 'pin_v1 J', { pinAction: {}, timestamp: 5000 }, chat({ pinned: null })],
  ['letting new messages unarchive chats', 'setting', { unarchiveChatsSetting: { unarchiveChats: true } }, { 'creds.update': { accountSettings: { unarchiveChats: true, defaultDisappearingMode } } }],
  ['starring a message', 'star J M 1 0', { starAction: { starred: true } }, starred(true)],
  ['unstarring a message', 'star J M 1 0', { starAction: {} }, starred(false)],
  ['starring a message, told by the index alone (its last part is "1")', 'star J M 1', {}, starred(true)],
  ['deleting a chat by the index alone', 'deleteChat J 1', {}, { 'chats.delete': ['J'] }],
  ['editing a label', 'label_edit 7', { labelEditAction: { name: 'Yes', color: 1, deleted: false, predefinedId: 5 } }, { 'labels.edit': { id: '7', name: 'Yes', color: 1, deleted: false, predefinedId: '5' } }],
  ['editing a label without values (a predefined id of 0 is left out)', 'label_edit 7', { labelEditAction: { predefinedId: 0 } }, { 'labels.edit': { id: '7' } }],
  ['removing a label from a chat', 'label_jid 7 J', { labelAssociationAction: {} }, { 'labels.association': { type: 'remove', association: { type: 'label_jid', chatId: 'J', labelId: '7' } } }],
  ['adding a label to a message', 'label_message 7 J M 0 0', { labelAssociationAction: { labeled: true } }, { 'labels.association': { type: 'add', association: { type: 'label_message', chatId: 'J', messageId: 'M', labelId: '7' } } }],
  ['changing the locale', 'setting', { localeSetting: { locale: 'he' } }, setting('locale', 'he')],
  ['changing the time format (an empty locale beside it is ignored)', 'setting', { localeSetting: { locale: '' }, timeFormatAction: {} }, setting('timeFormat', {})],
  ['mapping a LID to a phone number', 'pnForLidChat 3@lid', { pnForLidChatAction: { pnJid: PN } }, { 'lid-mapping.update': { lid: '3@lid', pn: PN } }],
  ['a LID mapping without a phone number (no event, and a setting beside it is ignored)', 'pnForLidChat 3@lid', { pnForLidChatAction: {}, statusPrivacy: {} }, {}],
  ['relaying all calls', 'setting', { privacySettingRelayAllCalls: { isEnabled: true } }, setting('privacySettingRelayAllCalls', { isEnabled: true })],
  ['changing the status privacy', 'setting', { statusPrivacy: { mode: 1 } }, setting('statusPrivacy', { mode: 1 })],
  ['unlocking a chat', 'lock J', { lockChatAction: {} }, { 'chats.lock': { id: 'J', locked: false } }],
  ['changing the link preview setting', 'setting', { privacySettingDisableLinkPreviewsAction: {} }, setting('disableLinkPreviews', {})],
  ['changing the notification activity setting', 'setting', { notificationActivitySettingAction: { notificationActivitySetting: 2 } }, setting('notificationActivitySetting', 2)],
  ['a notification activity setting of 0 (no event)', 'setting', { notificationActivitySettingAction: { notificationActivitySetting: 0 } }, {}],
  ['naming a contact by LID and username', 'lid_contact 3@lid', { lidContactAction: { username: 'dan' } }, { 'contacts.upsert': [{ id: '3@lid', name: 'dan', username: 'dan', lid: '3@lid' }] }],
  ['changing the setting for personalised channel recommendations', 'setting', { privacySettingChannelsPersonalisedRecommendationAction: {} }, setting('channelsPersonalisedRecommendation', {})],
])('maps a sync action to its events: %s', (_, index, value, events) => {
  // An extra event fails the comparison, so `{}` means that nothing was emitted. `toEqual` ignores
  // fields that are `undefined` but not those that are `null`: an archive action without a value
  // may leave `archived` undefined, while unmuting must give an explicit `null`.
  expect(eventsOf(index, value)).toEqual(events)
})

test('in the initial sync, a delete action deletes no chat, and a read action only clears the manual unread mark', () => {
  const initialSync = { accountSettings: { unarchiveChats: false } }
  // Outside an initial sync, the same index gives a `chats.delete`, as the table shows.
  expect(eventsOf('deleteChat J 1', { deleteChatAction: {} }, initialSync)).toEqual({})
  const read = eventsOf('markChatAsRead J', { markChatAsReadAction: { read: true } }, initialSync)
  // The count is `null` here, where the table expects 0 for the same action. `toMatchObject` lets
  // the update have further fields.
  expect(read).toMatchObject(chat({ unreadCount: null }))
})

// The message comes at 10. In the first row the range ends at 9, so the message is newer and
// undoes the archiving; the system timestamp of 10 doesn't change that. In the second there is
// only the system timestamp, and 10 is not later than 10, so the archiving holds. In the third, 10
// is later than 9, but with the flag off a new message doesn't unarchive the chat.
test.each([
  [true, { lastMessageTimestamp: 9, lastSystemMessageTimestamp: 10 }, false],
  [true, { lastSystemMessageTimestamp: 10 }, true],
  [false, { lastMessageTimestamp: 9 }, true],
])(
  'does an archive action still apply after a message at 10? unarchiveChats %s, range %j: %s',
  (flag, messageRange, holds) => {
    // Starts with the opposite flag, so that the setting action on the next line has to take
    // effect through `initialSync` before the archive action is processed.
    const initialSync = { accountSettings: { unarchiveChats: !flag } }
    eventsOf('setting', { unarchiveChatsSetting: { unarchiveChats: flag } }, initialSync)
    const events = eventsOf('archive J', { archiveChatAction: { archived: true, messageRange } }, initialSync)
    const [{ conditional }] = events['chats.update'] as [Required<ChatUpdate>]

    const buffered = makeBufferData()
    // With nothing buffered for the chat, the condition is still undecided, which is `undefined`
    // and not `false`.
    expect(conditional(buffered)).toBeUndefined()
    buffered.chatUpserts.set('J', { lastMessageRecvTimestamp: 10 })
    expect(conditional(buffered)).toBe(holds)
  },
)
