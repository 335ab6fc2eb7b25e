/*
 * Runs processMessage against a scripted context and compares what it leaves behind: emitted
 * events, stored rows and LID updates. The process helper fills in a default key and time, so a
 * case states just what matters to it. The tests cover the events of ordinary, protocol and stub
 * messages, app-state keys, the own-account rule, LID migration and resent content.
 */
import { deflateSync } from 'node:zlib'
import { expect, it, vi } from 'vitest'
import { Long, proto } from '../../../ZIZidur'
import { WAMessageStubType as Stub, type WAMessage } from '../../Types/message'
import { processMessage } from './process-message'
import { scriptedContext } from './test-context'

const { Type } = proto.Message.ProtocolMessage
const guest = { remoteJid: '200@s.whatsapp.net', id: 'A1', fromMe: false }
const me = { ...guest, fromMe: true }
/**
 * A group sender known by LID, with the PN as the alternate address. The expected group events
 * repeat this pair as author and authorPn.
 */
const member = { remoteJid: '1@g.us', participant: '2000@lid', participantAlt: '200@s.whatsapp.net', id: 'A1' }
const author = { author: '2000@lid', authorPn: '200@s.whatsapp.net' }

const protocol = (protocolMessage: proto.Message.ProtocolMessage) => ({ message: { protocolMessage } })
const stub = (messageStubType: Stub, ...messageStubParameters: string[]) => ({
  key: member,
  messageStubType,
  messageStubParameters,
})

/**
 * The given message is spread last, so a case can replace the default key or time. The scripted
 * context is returned for the checks, and a case that needs special settings passes in its own.
 */
async function process(message: Partial<WAMessage>, scripted = scriptedContext()) {
  await processMessage({ key: guest, messageTimestamp: 1000, ...message }, scripted.context)
  return scripted
}

it('emits the chat, message and group events that a received message causes', async () => {
  const text = { message: { conversation: 'Hi' } }
  const target = { remoteJid: '200@s.whatsapp.net', id: 'B2' }
  // The event is expected to hold two keys: the outer one names the message reacted to, and the
  // one inside the reaction names the reacting message.
  const reaction = (key: proto.MessageKey) => ({ message: { reactionMessage: { key, text: '👍' } } })
  const open = { archived: false, readOnly: false }
  const chat = { id: '200@s.whatsapp.net' }
  // Group stubs carry participants as JSON strings in their parameters, while the events are
  // expected to hold the parsed objects.
  const hostRecord = JSON.stringify({ id: '1000@lid', phoneNumber: '100@s.whatsapp.net', admin: null })
  const guestRecord = JSON.stringify({ id: '100@s.whatsapp.net', admin: null })
  const joining = JSON.stringify({ lid: '3000@lid', pn: '300@s.whatsapp.net' })

  // Each case pairs the fields of a message with its events in the order of emission. The revoke
  // and the edit keep the key of the carrying message and take just the id 'B2' from the target,
  // even where the edit's target names another chat. The edit's 5999 milliseconds become 5
  // seconds. A reaction to our own message unarchives the chat, one to somebody else's message
  // does not.
  const cases: [Partial<WAMessage>, object[]][] = [
    [text, [{ 'chats.update': [{ ...chat, ...open, messages: [{}], conversationTimestamp: 1000, unreadCount: 1 }] }]],
    [{ ...text, key: me }, [{ 'chats.update': [{ ...chat, ...open, messages: [{}], conversationTimestamp: 1000 }] }]],
    [
      reaction({ ...target, fromMe: true }),
      [
        { 'messages.reaction': [{ key: { ...target, fromMe: true }, reaction: { text: '👍', key: guest } }] },
        { 'chats.update': [{ ...chat, ...open }] },
      ],
    ],
    [reaction(target), [{ 'messages.reaction': [{ key: target, reaction: { text: '👍', key: guest } }] }]],
    [
      protocol({ type: Type.REVOKE, key: target }),
      [
        {
          'messages.update': [
            { key: { ...guest, id: 'B2' }, update: { message: null, messageStubType: 1, key: guest } },
          ],
        },
      ],
    ],
    [
      {
        key: member,
        ...protocol({ type: Type.MESSAGE_EDIT, key: target, editedMessage: text.message, timestampMs: 5999 }),
      },
      [
        {
          'messages.update': [
            {
              key: { ...member, id: 'B2' },
              update: { message: { editedMessage: text }, messageTimestamp: 5 },
            },
          ],
        },
      ],
    ],
    [
      protocol({ type: Type.EPHEMERAL_SETTING, ephemeralExpiration: 0 }),
      [{ 'chats.update': [{ ...chat, ephemeralSettingTimestamp: 1000, ephemeralExpiration: null }] }],
    ],
    [
      { key: member, ...protocol({ type: Type.GROUP_MEMBER_LABEL_CHANGE, memberLabel: { label: 'Cook' } }) },
      [
        {
          'group.member-tag.update': {
            groupId: '1@g.us',
            label: 'Cook',
            participant: '2000@lid',
            participantAlt: '200@s.whatsapp.net',
            messageTimestamp: 1000,
          },
        },
      ],
    ],
    [
      stub(Stub.GROUP_PARTICIPANT_REMOVE, guestRecord, hostRecord),
      [
        {
          'group-participants.update': {
            id: '1@g.us',
            ...author,
            action: 'remove',
            participants: [JSON.parse(guestRecord), JSON.parse(hostRecord)],
          },
        },
        { 'chats.update': [{ id: '1@g.us', readOnly: true }] },
      ],
    ],
    [
      stub(Stub.GROUP_PARTICIPANT_ADD, guestRecord),
      [
        {
          'group-participants.update': {
            id: '1@g.us',
            ...author,
            action: 'add',
            participants: [JSON.parse(guestRecord)],
          },
        },
      ],
    ],
    [stub(Stub.GROUP_CHANGE_ANNOUNCE, 'off'), [{ 'groups.update': [{ id: '1@g.us', announce: false, ...author }] }]],
    [
      stub(Stub.GROUP_CHANGE_SUBJECT, 'Party'),
      [
        { 'groups.update': [{ id: '1@g.us', subject: 'Party', ...author }] },
        { 'chats.update': [{ id: '1@g.us', name: 'Party' }] },
      ],
    ],
    [
      stub(Stub.GROUP_MEMBERSHIP_JOIN_APPROVAL_REQUEST_NON_ADMIN_ADD, joining, 'created', 'invite_link'),
      [
        {
          'group.join-request': {
            id: '1@g.us',
            ...author,
            participant: '3000@lid',
            participantPn: '300@s.whatsapp.net',
            action: 'created',
            method: 'invite_link',
          },
        },
      ],
    ],
    [{ messageStubType: Stub.CIPHERTEXT, messageStubParameters: ['No session record'] }, []],
  ]
  // A fresh context per case keeps the events of one case out of the next. Unarchiving is switched
  // on, which is why the message cases expect archived and readOnly to be false.
  for (const [message, events] of cases) {
    const scripted = scriptedContext()
    scripted.creds.accountSettings.unarchiveChats = true
    expect((await process(message, scripted)).emitted).toMatchObject(events)
    // Fixes the number of events, so the empty list of the last case means that an undecryptable
    // message causes none.
    expect(scripted.emitted).toHaveLength(events.length)
  }
  // Here the context keeps its default settings and the message is our own, so neither the
  // unarchiving fields nor an unread count may appear. toMatchObject would ignore such extra
  // fields, hence the exact list of property names.
  const { emitted } = await process({ ...text, key: me })
  expect(Object.keys(emitted[0]!['chats.update']![0]!)).toEqual(['id', 'messages', 'conversationTimestamp'])
})

it('keeps the app-state keys that have data', async () => {
  // Without data the key still has an id and a keyData object, but no bytes inside it.
  const key = (id: string, data?: string) => ({
    keyId: { keyId: Buffer.from(id) },
    keyData: data ? { keyData: Buffer.from(data) } : {},
  })
  const share = protocol({
    type: Type.APP_STATE_SYNC_KEY_SHARE,
    appStateSyncKeyShare: { keys: [key('a', '1'), key('b', '2'), key('c')] },
  })
  const { rows, emitted } = await process({ key: me, ...share })
  // Rows are named by the key id in base64: 'a' is YQ== and 'b' is Yg==. The third key has no
  // bytes and leaves no row.
  expect([...rows]).toMatchObject([
    ['app-state-sync-key YQ==', { keyData: Buffer.from('1') }],
    ['app-state-sync-key Yg==', { keyData: Buffer.from('2') }],
  ])
  // The last key that was stored, 'b', becomes the current one, and it is announced once for the
  // whole share.
  expect(emitted).toEqual([{ 'creds.update': { myAppStateKeyId: 'Yg==' } }])
})

/**
 * Every sample must have a visible effect when it is accepted, or the first check of the test
 * below would fail. The history sample deflates zero bytes: the payload itself is not empty, so it
 * is inflated in place and nothing is downloaded.
 */
const SELF_ONLY_MESSAGES: Record<string, proto.Message.ProtocolMessage> = {
  history: {
    type: Type.HISTORY_SYNC_NOTIFICATION,
    historySyncNotification: { initialHistBootstrapInlinePayload: deflateSync(Buffer.alloc(0)) },
  },
  'app-state keys': {
    type: Type.APP_STATE_SYNC_KEY_SHARE,
    appStateSyncKeyShare: { keys: [{ keyId: { keyId: Buffer.of(1) }, keyData: { keyData: Buffer.of(2) } }] },
  },
  'resent messages': {
    type: Type.PEER_DATA_OPERATION_REQUEST_RESPONSE_MESSAGE,
    peerDataOperationRequestResponseMessage: {
      peerDataOperationResult: [
        {
          placeholderMessageResendResponse: {
            webMessageInfoBytes: proto.WebMessageInfo.encode({ key: guest }).finish(),
          },
        },
      ],
    },
  },
  'LID mappings': {
    type: Type.LID_MIGRATION_MAPPING_SYNC,
    lidMigrationMappingSyncMessage: {
      encodedMappingPayload: proto.LIDMigrationMappingSyncPayload.encode({
        pnToLidMappings: [{ pn: 200, assignedLid: 666 }],
      }).finish(),
    },
  },
}

it.each(Object.entries(SELF_ONLY_MESSAGES))('accepts %s only from the own account', async (_, content) => {
  async function effectsOf(key: WAMessage['key']) {
    // Leaving both undefined also covers the case in which processMessage falls back on its silent
    // logger and its own signal.
    const scripted = scriptedContext({ logger: undefined, ended: undefined })
    const { emitted, rows, lidUpdates } = await process({ key, ...protocol(content) }, scripted)
    // The samples act in different ways, through events, stored rows or LID updates, so the three
    // are joined into one list.
    return [...emitted, ...rows, ...lidUpdates]
  }
  // The own key has to be tried as well: without it, a sample that never does anything would pass
  // as rejected.
  expect(await effectsOf(me)).not.toEqual([])
  expect(await effectsOf(guest)).toEqual([])
})

it('stores the LIDs of phone numbers before sessions move to them', async () => {
  // This is 2 to the power of 63, plus 1. Read as a signed number it would turn into
  // -9223372036854775807, so it shows whether the conversion is unsigned.
  const large = Long.fromString('9223372036854775809', true)
  // The three entries stand for an assigned LID alone, a latest LID that replaces the assigned
  // one, and a LID of zero that drops the entry.
  const encodedMappingPayload = proto.LIDMigrationMappingSyncPayload.encode({
    pnToLidMappings: [
      { pn: 123, assignedLid: 100 },
      { pn: large, assignedLid: 100, latestLid: 200 },
      { pn: 124, assignedLid: 0 },
    ],
  }).finish()
  const { lidUpdates } = await process({
    key: me,
    ...protocol({ type: Type.LID_MIGRATION_MAPPING_SYNC, lidMigrationMappingSyncMessage: { encodedMappingPayload } }),
  })
  // Objects are stored mappings and strings are session moves. Both mappings come before the first
  // move.
  expect(lidUpdates).toEqual([
    { lid: '100@lid', pn: '123@s.whatsapp.net' },
    { lid: '200@lid', pn: '9223372036854775809@s.whatsapp.net' },
    '123@s.whatsapp.net to 100@lid',
    '9223372036854775809@s.whatsapp.net to 200@lid',
  ])
})

it('merges content that the phone resends with the metadata of the original stanza', async () => {
  const scripted = scriptedContext()
  const { placeholderResendCache } = scripted.context
  // The cache can hold the stanza's metadata or a bare true, which marks the id without any
  // metadata.
  await placeholderResendCache.set('known', { key: { ...member, id: 'known' }, pushName: 'Guest', messageTimestamp: 1 })
  await placeholderResendCache.set('bare', true)
  // The rejection hits the first read alone. The three results ahead of 'uncached' never get as
  // far as the cache, so it is that message's read which fails.
  vi.spyOn(placeholderResendCache, 'get').mockRejectedValueOnce(new Error('the cache is down'))
  // The resent key has neither a participant nor a push name, so these can come just from the
  // cached stanza.
  const resent = (id?: string) => ({
    placeholderMessageResendResponse: {
      webMessageInfoBytes: proto.WebMessageInfo.encode({
        key: { remoteJid: '1@g.us', id },
        message: { conversation: 'Hi' },
        messageTimestamp: 2,
      }).finish(),
    },
  })
  // The single byte announces a continuation that doesn't follow, so decoding throws.
  const broken = { placeholderMessageResendResponse: { webMessageInfoBytes: Buffer.from([255]) } }
  await process(
    {
      key: me,
      ...protocol({
        type: Type.PEER_DATA_OPERATION_REQUEST_RESPONSE_MESSAGE,
        peerDataOperationRequestResponseMessage: {
          stanzaId: 'request',
          peerDataOperationResult: [broken, resent(), {}, resent('uncached'), resent('known'), resent('bare')],
        },
      }),
    },
    scripted,
  )
  const upsert = (message: object) => ({
    'messages.upsert': { messages: [message], type: 'notify', requestId: 'request' },
  })
  // The undecodable result, the one without an id and the empty one are passed over without
  // stopping those behind them. A failed cache read still delivers the message, and 'known'
  // regains its participant and push name.
  expect(scripted.emitted).toMatchObject([
    upsert({ key: { remoteJid: '1@g.us', id: 'uncached' }, message: { conversation: 'Hi' } }),
    upsert({ key: { ...member, id: 'known' }, pushName: 'Guest', message: { conversation: 'Hi' } }),
    upsert({ key: { remoteJid: '1@g.us', id: 'bare' }, message: { conversation: 'Hi' } }),
  ])
  // The phone's time wins: 'known' was cached with 1 and comes out with 2. Number() evens out
  // timestamps that are Long objects.
  expect(scripted.emitted.map(event => Number(event['messages.upsert']?.messages[0]?.messageTimestamp))).toEqual([
    2, 2, 2,
  ])
  // Placeholders are removed once they have been used.
  expect([placeholderResendCache.get('known'), placeholderResendCache.get('bare')]).toEqual([undefined, undefined])
})
