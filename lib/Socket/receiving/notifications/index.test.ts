/*
 * Feeds notifications through the receiving socket and compares the events that come out. Each
 * table row holds a description, a notification and the full set of events expected of it, and one
 * parameterized test runs them all. Before each run a fresh scripted core is handed to the
 * receiving layer through a mocked `makeSocket`, and a listener collects its events. The test then
 * emits the row's notification on the core's websocket, waits for the ack, flushes the events and
 * compares. The small builders keep the rows short and share fixtures between input and
 * expectation.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../dev/eventually'
import { DEFAULT_CONNECTION_CONFIG } from '../../../Defaults/config'
import { WAMessageStubType as Type } from '../../../Types/message'
import { encodeNewsletterMessage } from '../../../Utils/records/message-plaintext'
import type { BinaryNode } from '../../../WABinary/types'
import { makeSocket } from '../../core'
import { logger, type ScriptedCore, scriptedCore } from '../../test-core'
import { makeMessagesRecvSocket } from '../index'

// Vitest hoists this call above the imports, so the receiving layer gets the mocked `makeSocket`
// too, and `beforeEach` can choose what it returns.
vi.mock('../../core')

/**
 * Replaced before each test, so that acks in `core.sent` and reported errors don't carry over from
 * one row to the next.
 */
let core: ScriptedCore
/**
 * The events of the current test, by name. A later batch with an event of the same name overwrites
 * the earlier payload, so a row can describe one payload per event.
 */
let heard: Record<string, unknown>

beforeEach(() => {
  core = scriptedCore()
  heard = {}
  // The handler of linked profiles awaits this method after emitting its mappings. An empty one is
  // enough here, as the rows check only events.
  Object.assign(core.signalRepository.lidMapping, { storeLIDPNMappings: async () => {} })
  // Must come before `makeMessagesRecvSocket`, which has to find the scripted core when it asks
  // for a socket. The cast is needed because the core has only part of a real socket's type.
  vi.mocked(makeSocket).mockReturnValue(core as never)
  makeMessagesRecvSocket({ ...DEFAULT_CONNECTION_CONFIG, auth: core.authState, logger })
  // Copies each batch of events into `heard`. The `void` drops the return value of
  // `Object.assign`, leaving a callback that returns nothing.
  core.ev.process(events => void Object.assign(heard, events))
})
// Ends the core after each test, so that nothing of its socket lives on into the next one.
afterEach(() => core.end())

/**
 * The guest as the attributes of a `participant` node. The LID and the phone number have different
 * user parts, 2000 and 200, so a mix-up of the two shows in the results.
 */
const GUEST = { jid: '2000@lid', phone_number: '200@s.whatsapp.net' }
/**
 * The same guest as a parsed participant. Stub parameters hold it as JSON and are compared as
 * strings, so the order of these keys matters as much as their values.
 */
const member = { id: '2000@lid', phoneNumber: '200@s.whatsapp.net', admin: null }
/**
 * The admin as attributes of the notification itself, where the server names who made a change.
 */
const ADMIN = { participant: '3000@lid', participant_pn: '300@s.whatsapp.net' }
/**
 * The same admin as the fields that group events carry. It must be kept in step with `ADMIN`.
 */
const author = { author: '3000@lid', authorPn: '300@s.whatsapp.net' }
/**
 * The guest as the author of the notification, for changes that people make to their own requests.
 * A join request without a `participant` child takes its requester from here.
 */
const OWN = { participant: GUEST.jid, participant_pn: GUEST.phone_number }

/**
 * The content is an array even when no children are given. A bare `description` node therefore has
 * no body to find, which is the case of a deleted description.
 */
const node = (tag: string, attrs = {}, ...content: BinaryNode[]): BinaryNode => ({ tag, attrs, content })
/**
 * Text travels as bytes, so the content is a Buffer, as the readers expect when they decode it.
 */
const text = (tag: string, content: string): BinaryNode => ({ tag, attrs: {}, content: Buffer.from(content) })
/**
 * Wraps a document in a `mex` node the way the newer payloads come: JSON text in an `update`
 * child, with the operation's name in its `op_name` attribute.
 */
const json = (operation: string, document: object) =>
  node('mex', {}, { ...text('update', JSON.stringify(document)), attrs: { op_name: operation } })

/**
 * `by` supplies the author's attributes, and `from` is the group. That address comes back as the
 * `remoteJid` of the stub message and the `id` of the group events.
 */
const inGroup = (by: object, ...children: BinaryNode[]) => node('w:gp2', { from: '1@g.us', ...by }, ...children)
const participant = node('participant', GUEST)
/** The expected upsert of a stub message. */
const stub = (messageStubType: Type, ...messageStubParameters: unknown[]) => ({
  messages: [{ key: { remoteJid: '1@g.us' }, messageStubType, messageStubParameters }],
  type: 'append',
})
/** The events of a changed group setting. */
const settingChange = (type: Type, parameter: string, update: object) => ({
  'messages.upsert': stub(type, parameter),
  'groups.update': [{ id: '1@g.us', ...update, ...author }],
})
/**
 * The action is passed apart from the stub type because the two don't map one to one. Leaving and
 * being removed have different stub types, yet both give the action 'remove'.
 */
const participantChange = (type: Type, action: string) => ({
  'messages.upsert': stub(type, JSON.stringify(member)),
  'group-participants.update': { id: '1@g.us', ...author, participants: [member], action },
})
/**
 * Compared as a string with the first stub parameter, so the keys must stay in the order in which
 * the handler writes them, `lid` before `pn`.
 */
const joining = JSON.stringify({ lid: GUEST.jid, pn: GUEST.phone_number })
/**
 * The first outcome doubles as the action of the event. A created request has the request method
 * as a further parameter: 'created' and 'invite_link' follow the person in the stub, while the
 * event's action is just 'created'.
 */
const joinRequest = (...outcome: string[]) => ({
  'messages.upsert': stub(Type.GROUP_MEMBERSHIP_JOIN_APPROVAL_REQUEST_NON_ADMIN_ADD, joining, ...outcome),
  'group.join-request': { participant: GUEST.jid, participantPn: GUEST.phone_number, action: outcome[0] },
})

/** Notifications, with their type in place of the tag, and all the events that each emits. */
const TABLE: [what: string, notification: BinaryNode, events: object][] = [
  [
    'a guest was added to a group (a second change in the notification is ignored)',
    inGroup(ADMIN, node('add', {}, participant), node('promote', {}, participant)),
    participantChange(Type.GROUP_PARTICIPANT_ADD, 'add'),
  ],
  [
    'an admin removed a guest from a group',
    inGroup(ADMIN, node('remove', {}, participant)),
    participantChange(Type.GROUP_PARTICIPANT_REMOVE, 'remove'),
  ],
  [
    'a guest removed themselves from a group',
    inGroup({ participant: GUEST.phone_number, participant_pn: GUEST.jid }, node('remove', {}, participant)),
    {
      'messages.upsert': stub(Type.GROUP_PARTICIPANT_LEAVE, JSON.stringify(member)),
      'group-participants.update': { action: 'remove' },
    },
  ],
  [
    'a guest left a group',
    inGroup(ADMIN, node('leave', {}, participant)),
    participantChange(Type.GROUP_PARTICIPANT_LEAVE, 'remove'),
  ],
  [
    'a guest was made a group admin',
    inGroup(ADMIN, node('promote', {}, participant)),
    participantChange(Type.GROUP_PARTICIPANT_PROMOTE, 'promote'),
  ],
  [
    'a guest was dismissed as a group admin',
    inGroup(ADMIN, node('demote', {}, participant)),
    participantChange(Type.GROUP_PARTICIPANT_DEMOTE, 'demote'),
  ],
  [
    'a group member changed their number',
    inGroup(ADMIN, node('modify', {}, participant)),
    participantChange(Type.GROUP_PARTICIPANT_CHANGE_NUMBER, 'modify'),
  ],
  [
    'a group was renamed',
    inGroup(ADMIN, node('subject', { subject: 'Party' })),
    {
      ...settingChange(Type.GROUP_CHANGE_SUBJECT, 'Party', { subject: 'Party' }),
      'chats.update': [{ id: '1@g.us', name: 'Party' }],
    },
  ],
  [
    'a group was restricted to messages from admins',
    inGroup(ADMIN, node('announcement')),
    settingChange(Type.GROUP_CHANGE_ANNOUNCE, 'on', { announce: true }),
  ],
  [
    'a group was opened to messages from all members',
    inGroup(ADMIN, node('not_announcement')),
    settingChange(Type.GROUP_CHANGE_ANNOUNCE, 'off', { announce: false }),
  ],
  [
    'editing the group info was restricted to admins',
    inGroup(ADMIN, node('locked')),
    settingChange(Type.GROUP_CHANGE_RESTRICT, 'on', { restrict: true }),
  ],
  [
    'editing the group info was opened to all members',
    inGroup(ADMIN, node('unlocked')),
    settingChange(Type.GROUP_CHANGE_RESTRICT, 'off', { restrict: false }),
  ],
  [
    'a group got a new invite link',
    inGroup(ADMIN, node('invite', { code: 'AbC' })),
    settingChange(Type.GROUP_CHANGE_INVITE_LINK, 'AbC', { inviteCode: 'AbC' }),
  ],
  [
    'adding group participants was opened to all members',
    inGroup(ADMIN, text('member_add_mode', 'all_member_add')),
    settingChange(Type.GROUP_MEMBER_ADD_MODE, 'all_member_add', { memberAddMode: true }),
  ],
  [
    'joining a group was made subject to approval',
    inGroup(ADMIN, node('membership_approval_mode', {}, node('group_join', { state: 'on' }))),
    settingChange(Type.GROUP_MEMBERSHIP_JOIN_APPROVAL_MODE, 'on', { joinApprovalMode: true }),
  ],
  [
    'a group description was deleted',
    inGroup(ADMIN, node('description')),
    { 'messages.upsert': stub(Type.GROUP_CHANGE_DESCRIPTION), 'groups.update': [author], 'chats.update': [{}] },
  ],
  [
    'disappearing messages were set to a day in a group',
    inGroup(ADMIN, node('ephemeral', { expiration: '86400' })),
    { 'messages.upsert': { type: 'append' }, 'chats.update': [{ id: '1@g.us', ephemeralExpiration: 86_400 }] },
  ],
  [
    'disappearing messages were turned off in a group',
    inGroup(ADMIN, node('not_ephemeral')),
    { 'messages.upsert': { type: 'append' }, 'chats.update': [{ id: '1@g.us', ephemeralExpiration: null }] },
  ],
  [
    'a guest asked to join a group',
    inGroup(OWN, node('created_membership_requests', { request_method: 'invite_link' })),
    joinRequest('created', 'invite_link'),
  ],
  [
    'a guest withdrew their request to join a group',
    inGroup(OWN, node('revoked_membership_requests', {}, participant)),
    joinRequest('revoked'),
  ],
  [
    'an admin rejected a request to join a group',
    inGroup(ADMIN, node('revoked_membership_requests', {}, participant)),
    joinRequest('rejected'),
  ],
  [
    'a group was created',
    inGroup(ADMIN, node('create', {}, node('group', { id: '1', subject: 'Party', creator: '4000@lid' }, participant))),
    {
      'chats.upsert': [{ id: '1@g.us', name: 'Party' }],
      'groups.upsert': [{ id: '1@g.us', participants: [member], ...author }],
      'messages.upsert': { messages: [{ key: { participant: '4000@lid' }, messageStubType: Type.GROUP_CREATE }] },
    },
  ],
  [
    'a group picture was deleted',
    node('picture', { from: '1@g.us', participant: '9@lid' }, node('delete', { author: ADMIN.participant })),
    {
      'contacts.update': [{ id: '1@g.us', imgUrl: 'removed' }],
      'messages.upsert': {
        messages: [
          { key: { participant: undefined }, participant: ADMIN.participant, messageStubType: Type.GROUP_CHANGE_ICON },
        ],
      },
    },
  ],
  [
    'a group picture was changed (author on the notification only)',
    node('picture', { from: '1@g.us', participant: '9@lid' }, node('set', { id: '7' })),
    {
      'contacts.update': [{ id: '1@g.us', imgUrl: 'changed' }],
      'messages.upsert': { messages: [{ participant: '9@lid', messageStubParameters: ['7'] }] },
    },
  ],
  [
    'a guest changed their profile picture',
    node('picture', { from: '200:3@s.whatsapp.net' }, node('set', { id: '7' })),
    { 'contacts.update': [{ id: '200@s.whatsapp.net', imgUrl: 'changed' }] },
  ],
  [
    'the phone unblocked a contact',
    node('account_sync', {}, node('blocklist', {}, node('item', { jid: GUEST.jid, action: 'unblock' }))),
    { 'blocklist.update': { blocklist: [GUEST.jid], type: 'remove' } },
  ],
  [
    'another device changed the default of disappearing messages',
    node('account_sync', {}, node('disappearing_mode', { duration: '86400', t: '900' })),
    {
      'creds.update': {
        accountSettings: {
          unarchiveChats: false,
          defaultDisappearingMode: { ephemeralExpiration: 86_400, ephemeralSettingTimestamp: 900 },
        },
      },
    },
  ],
  [
    'a newsletter got a post and a view count',
    node(
      'newsletter',
      { from: '5@newsletter' },
      node(
        'message',
        { server_id: '12' },
        { ...text('plaintext', ''), content: encodeNewsletterMessage({ conversation: 'News' }) },
      ),
      node('unheard of'),
      { ...text('view', '12'), attrs: { message_id: '11' } },
    ),
    {
      'messages.upsert': {
        messages: [{ key: { remoteJid: '5@newsletter', id: '12' }, message: { conversation: 'News' } }],
      },
      'chats.update': [{ id: '5@newsletter' }],
      'newsletter.view': { id: '5@newsletter', server_id: '11', count: 12 },
    },
  ],
  [
    'somebody reacted to a newsletter post',
    node('newsletter', { from: '5@newsletter' }, node('reaction', { message_id: '11' }, text('reaction', '🎉'))),
    { 'newsletter.reaction': { id: '5@newsletter', server_id: '11', reaction: { code: '🎉', count: 1 } } },
  ],
  [
    'a guest was made a newsletter admin',
    node(
      'newsletter',
      { from: '5@newsletter', participant: ADMIN.participant },
      node('participant', { jid: GUEST.jid, action: 'promote', role: 'ADMIN' }),
    ),
    {
      'newsletter-participants.update': {
        id: '5@newsletter',
        author: ADMIN.participant,
        user: GUEST.jid,
        action: 'promote',
        new_role: 'ADMIN',
      },
    },
  ],
  [
    'a newsletter was renamed and described',
    node(
      'newsletter',
      { from: '5@newsletter' },
      node('update', {}, node('settings', {}, text('name', 'News'), text('description', 'Of the party'))),
    ),
    { 'newsletter-settings.update': { id: '5@newsletter', update: { name: 'News', description: 'Of the party' } } },
  ],
  [
    'the limit on new chats changed',
    json('MessageCappingInfoNotification', {
      data: { xwa2_notify_new_chat_messages_capping_info_update: { total_quota: 30, used_quota: 5 } },
    }),
    { 'message-capping.update': { total_quota: 30, used_quota: 5 } },
  ],
  [
    'the account was restricted from messaging new contacts',
    json('NotificationUserReachoutTimelockUpdate', {
      data: { xwa2_notify_account_reachout_timelock: { is_active: true, time_enforcement_ends: '1800000000' } },
    }),
    { 'connection.update': { reachoutTimeLock: { isActive: true, timeEnforcementEnds: new Date(18e11) } } },
  ],
  [
    'a phone number was linked to a LID',
    json('NotificationLinkedProfilesUpdates', {
      data: { xwa2_notify_linked_profiles: { jid: '2000@lid', added_profiles: [{ pn: '200@s.whatsapp.net' }] } },
    }),
    { 'lid-mapping.update': { lid: '2000@lid', pn: '200@s.whatsapp.net' } },
  ],
  [
    'a newsletter was renamed (the legacy payload is preferred to the new one)',
    node(
      'mex',
      { from: '5@newsletter' },
      { ...text('update', '{"data":{}}'), attrs: { op_name: 'NotificationNewsletterUpdate' } },
      text(
        'mex',
        '{"operation":"NotificationNewsletterUpdate","updates":[{"jid":"5@newsletter","settings":{"name":"News"}}]}',
      ),
    ),
    { 'newsletter-settings.update': { id: '5@newsletter', update: { name: 'News' } } },
  ],
  [
    'a phone number was linked to a LID (malformed entries beside it are skipped)',
    json('NotificationLinkedProfilesUpdates', {
      data: {},
      updates: [null, { jid: 5, added_profiles: [6] }, { jid: '2000@lid', added_profiles: [null, GUEST.phone_number] }],
    }),
    { 'lid-mapping.update': { lid: '2000@lid', pn: '200@s.whatsapp.net' } },
  ],
  ['truncated JSON (no event)', node('mex', {}, { ...text('update', '{"da'), attrs: { op_name: 'any' } }), {}],
  [
    'JSON that reports errors (no event)',
    json('MessageCappingInfoNotification', {
      data: { xwa2_notify_new_chat_messages_capping_info_update: { left: 1 } },
      errors: [{}],
    }),
    {},
  ],
]

// The tag of a row's node is renamed to `type` here, since on the wire each of these is a
// `notification` node told apart by its type attribute. A row written as `picture` thus becomes a
// notification of type 'picture'.
test.each(TABLE)('turns a notification into events: %s', async (_, { tag: type, attrs, content }, events) => {
  core.ws.emit('CB:notification', { tag: 'notification', attrs: { id: 'N', t: '1000', type, ...attrs }, content })
  // The ack is sent in a `finally` after the stub message is upserted, so its arrival shows that
  // the handler is done. Matching against a one-element array also fails if a second ack was sent.
  await eventually(() => expect(core.sent).toMatchObject([{ tag: 'ack', attrs: { id: 'N' } }]))
  // Lets callbacks and promises that are already queued run before the events are looked at.
  await new Promise(setImmediate)
  // Delivers events that are still held in the buffer, which would otherwise be absent from
  // `heard`.
  core.ev.flush()
  // A partial match: fields that a row leaves out may have any value, but arrays must have the
  // same length. Rows therefore state only what matters to them.
  expect(heard).toMatchObject(events)
  // Compares the names of the events exactly, as the partial match above ignores extra ones. For
  // the rows that expect no event, this is the check that counts, since any object matches an
  // empty one.
  expect(Object.keys(heard).sort()).toEqual(Object.keys(events).sort())
  // Errors in background work are reported here instead of being thrown, so without this line a
  // row could pass in spite of one.
  expect(core.onUnexpectedError).not.toHaveBeenCalled()
})
