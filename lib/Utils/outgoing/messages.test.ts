/*
 * Runs caller content through `generateWAMessage` and compares what comes out with plain objects.
 * `generate` supplies the options that a test does not care about, and `asRead` sends the result
 * through the wire format, so that expectations see what a recipient would. Uploads, link previews
 * and call links are stubs passed as options; the group invite talks to a real HTTP server on the
 * loopback interface. The constants on top are shared, so a generator that changed its input could
 * make a later test fail.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { proto } from '../../../ZIZidur'
import type { WAMessage } from '../../Types/message'
import type { AnyMessageContent, MessageFromContentOptions } from '../../Types/message-content'
import { generateWAMessage } from './messages'

/**
 * Has a device suffix, `:7`, so that tests can tell where it is kept, as in a group message's
 * `participant`, and where it is stripped, as in a quote's author.
 */
const me = '4911:7@s.whatsapp.net'
const guest = '4922@s.whatsapp.net'
const group = '123@g.us'
const key = { remoteJid: guest, fromMe: false, id: 'A1' }

const generate = (content: AnyMessageContent, options: Partial<MessageFromContentOptions> = {}, jid = guest) =>
  generateWAMessage(jid, content, { userJid: me, upload: vi.fn(), ...options })

/** The message as the recipient decodes it. */
const asRead = ({ message }: WAMessage) =>
  proto.Message.toObject(proto.Message.decode(proto.Message.encode(message!).finish()), { longs: Number })

/**
 * The secret is random, so only its length is checked. Where a message should have none, omit
 * this, and `toEqual` reports a stray one.
 */
const withSecret = { messageContextInfo: { messageSecret: expect.objectContaining({ length: 32 }) } }

test('wraps a text in a pending message with its id, chat and timestamp', async () => {
  // The 999 ms show that the timestamp is cut to whole seconds, not rounded: 1,700,000,000.999 s
  // becomes 1,700,000,000.
  const timestamp = new Date(1_700_000_000_999)
  const message = await generate({ text: 'hi' }, { messageId: '3EB0', timestamp })
  expect(proto.WebMessageInfo.toObject(message, { longs: Number })).toEqual({
    key: { remoteJid: guest, fromMe: true, id: '3EB0' },
    message: { extendedTextMessage: { text: 'hi' }, ...withSecret },
    messageTimestamp: 1_700_000_000,
    status: 1,
  })
  expect(await generate({ text: 'hi' }, {}, group)).toMatchObject({ participant: me })
})

test('an image, a video note and a product refer to their uploaded file', async () => {
  const upload = vi.fn(async () => ({ mediaUrl: 'https://host/v/1', directPath: '/v/1' }))
  const file = Buffer.from('no picture at all')
  const described = expect.objectContaining({ directPath: '/v/1', fileLength: file.length })
  const read = async (content: AnyMessageContent) => asRead(await generate(content, { upload }))

  const { imageMessage, ...others } = await read({ image: file, caption: 'Come!', mentions: [guest] })
  expect(imageMessage).toEqual(described)
  expect(imageMessage).toMatchObject({ caption: 'Come!', contextInfo: { mentionedJid: [guest] } })
  expect(others).toEqual(withSecret)
  expect(await read({ video: file, ptv: true })).toEqual({ ptvMessage: described, ...withSecret })
  expect(await read({ product: { title: 'Cake', productImage: file }, body: 'Fresh' })).toEqual({
    productMessage: { product: { title: 'Cake', productImage: described }, body: 'Fresh' },
    ...withSecret,
  })
})

const ann = { displayName: 'Ann', vcard: 'a' }
const poll = { name: '?', values: ['a', 'b'] }
const pollOptions = { name: '?', options: [{ optionName: 'a' }, { optionName: 'b' }] }
const messageSecret = Buffer.alloc(32, 7)
/**
 * 5999 ms becomes a start time of 5 s, again cut and not rounded.
 */
const startDate = new Date(5999)
const now = 1_700_000_000_999
const listReply = { title: 'Soup', listType: 1, singleSelectReply: { selectedRowId: 'soup' }, description: 'Hot' }

// Each row gives a name, the content and the whole decoded message, so a field too many fails as
// well as a missing one. Enum values appear as numbers, because `asRead` does not ask for their
// names: an edit's `type: 14` is `MESSAGE_EDIT`, and `associationType: 1` is `MEDIA_ALBUM`.
test.each<[string, AnyMessageContent, object]>([
  ['a contact card', { contacts: { contacts: [ann] } }, { contactMessage: ann, ...withSecret }],
  [
    'several contact cards',
    { contacts: { displayName: '2', contacts: [ann, ann] } },
    { contactsArrayMessage: { displayName: '2', contacts: [ann, ann] }, ...withSecret },
  ],
  [
    'a reaction, without a message secret',
    { react: { key, text: '!', senderTimestampMs: 5 } },
    { reactionMessage: { key, text: '!', senderTimestampMs: 5 } },
  ],
  ['a deletion', { delete: key }, { protocolMessage: { key, type: 0 }, ...withSecret }],
  [
    'turning on disappearing messages',
    { disappearingMessagesInChat: true },
    { ephemeralMessage: { message: { protocolMessage: { type: 3, ephemeralExpiration: 604800 } } }, ...withSecret },
  ],
  [
    'a single-choice poll with a given secret',
    { poll: { ...poll, selectableCount: 1, messageSecret } },
    { pollCreationMessageV3: { ...pollOptions, selectableOptionsCount: 1 }, messageContextInfo: { messageSecret } },
  ],
  [
    'a multiple-choice poll',
    { poll },
    { pollCreationMessage: { ...pollOptions, selectableOptionsCount: 0 }, ...withSecret },
  ],
  [
    'a poll in a community',
    { poll: { ...poll, selectableCount: 1, toAnnouncementGroup: true } },
    { pollCreationMessageV2: { ...pollOptions, selectableOptionsCount: 1 }, ...withSecret },
  ],
  [
    'an event with a call link',
    { event: { name: 'Tea', startDate, call: 'audio' } },
    {
      eventMessage: {
        name: 'Tea',
        startTime: 5,
        joinLink: 'https://call.whatsapp.com/voice/audio-5',
        isCanceled: false,
        isScheduleCall: false,
      },
      ...withSecret,
    },
  ],
  [
    'a view-once item of an album',
    { location: { name: 'here' }, viewOnce: true, albumParentKey: key },
    {
      viewOnceMessage: { message: { locationMessage: { name: 'here' } } },
      messageContextInfo: {
        ...withSecret.messageContextInfo,
        messageAssociation: { associationType: 1, parentMessageKey: key },
      },
    },
  ],
  [
    'an album',
    { album: { expectedImageCount: 2, expectedVideoCount: 1 } },
    { albumMessage: { expectedImageCount: 2, expectedVideoCount: 1 }, ...withSecret },
  ],
  [
    'an edit that mentions a guest',
    { text: 'At 8!', mentions: [guest], edit: key },
    {
      protocolMessage: {
        key,
        type: 14,
        editedMessage: {
          extendedTextMessage: { text: 'At 8!', contextInfo: { mentionedJid: [guest], nonJidMentions: 0 } },
        },
        timestampMs: now,
      },
      ...withSecret,
    },
  ],
  [
    'a reply to a plain button',
    { buttonReply: { displayText: 'Yes', id: 'yes', index: 1 }, type: 'plain' },
    { buttonsResponseMessage: { selectedButtonId: 'yes', selectedDisplayText: 'Yes', type: 1 }, ...withSecret },
  ],
  ['a reply to a list', { listReply }, { listResponseMessage: listReply, ...withSecret }],
  ['sharing the own phone number', { sharePhoneNumber: true }, { protocolMessage: { type: 11 }, ...withSecret }],
  [
    "a request for the guest's phone number",
    { requestPhoneNumber: true },
    { requestPhoneNumberMessage: {}, ...withSecret },
  ],
  [
    'turning on limited sharing',
    { limitSharing: true },
    {
      protocolMessage: {
        type: 27,
        limitSharing: { sharingLimited: true, trigger: 1, limitSharingSettingTimestamp: now, initiatedByMe: true },
      },
      ...withSecret,
    },
  ],
])('generates the message for %s', async (_, content, expected) => {
  // The rows for the edit and for limited sharing expect the current time, so the clock stands
  // still. Restoring it in `onTestFinished` also works when the expectation fails.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now)
  onTestFinished(() => clock.mockRestore())
  // Spells out its arguments, so the link `audio-5` proves that the call type and the start time
  // in seconds were passed on.
  const getCallLink = async (type: string, { startTime }: { startTime: number }) => `${type}-${startTime}`
  expect(asRead(await generate(content, { getCallLink }))).toEqual(expected)
})

test("a group invite has the group's picture, unless its download breaks off", async () => {
  // Announces four bytes but sends two at first. `/whole` adds the other two; for another path the
  // connection is destroyed, so the client can notice that the body is shorter than announced.
  // `setImmediate` gives the first two a chance to leave before that.
  const host = createServer(({ url }, response) => {
    response.writeHead(200, { 'content-length': 4 }).write('pi')
    if (url === '/whole') response.end('ct')
    else setImmediate(() => response.destroy())
  })
  await once(host.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void host.close())
  const { port } = host.address() as AddressInfo
  const groupInvite = { inviteCode: 'code', inviteExpiration: 5, text: 'Come!', jid: group, subject: 'Party' }
  const pictureAt = async (path: string) => {
    const getProfilePicUrl = async () => `http://127.0.0.1:${port}${path}`
    const { message } = await generate({ groupInvite }, { getProfilePicUrl })
    return message?.groupInviteMessage?.jpegThumbnail
  }
  expect([await pictureAt('/whole'), await pictureAt('/broken')]).toEqual([Buffer.from('pict'), undefined])

  // Failing to look up the picture's address is a different case from a broken download: here the
  // error reaches the caller and no message is made.
  const getProfilePicUrl = () => Promise.reject(new Error('not allowed'))
  await expect(generate({ groupInvite }, { getProfilePicUrl })).rejects.toThrow('not allowed')
})

test('an event with a call is rejected if the call has no link', async () => {
  const getCallLink = async () => undefined
  await expect(generate({ event: { name: 'Tea', startDate, call: 'video' } }, { getCallLink })).rejects.toThrow(
    'no link',
  )
})

// The columns are the options, the expected type and the duration. Without a type the pin counts
// as type 1, which lasts 86400 s, or 24 hours, unless `time` says otherwise. Type 2 has no
// duration: its `time: 60` is ignored and 0 is sent.
test.each([
  [{}, 1, 86400],
  [{ type: 1 }, 1, 86400],
  [{ type: 1, time: 60 }, 1, 60],
  [{ type: 2, time: 60 }, 2, 0],
])('a pin with %j is of type %i and lasts %i s', async (content, type, messageAddOnDurationInSecs) => {
  expect(asRead(await generate({ pin: key, ...content }))).toMatchObject({
    pinInChatMessage: { type },
    messageContextInfo: { messageAddOnDurationInSecs },
  })
})

// The poll has two values, so a `selectableCount` of 3 is just over the limit. Start and end date
// are checked apart, which is why the second event has a valid start.
test.each<[AnyMessageContent, string]>([
  [{ contacts: { contacts: [] } }, 'require atleast 1 contact'],
  [{ poll: { ...poll, selectableCount: 3 } }, 'selectableCount in poll should be >= 0 and <= 2'],
  [{ forward: { key } }, 'no content in message'],
  [{ event: { name: 'Tea', startDate: new Date('soon') } }, 'Invalid event date'],
  [{ event: { name: 'Tea', startDate, endDate: new Date('late') } }, 'Invalid event date'],
  [{}, 'Invalid media type'],
])('refuses %j: %s', async (content, text) => {
  await expect(generate(content)).rejects.toMatchObject({
    message: expect.stringContaining(text),
    output: { statusCode: 400 },
  })
})

test('a text has the preview that the caller gives, or the one that can be made', async () => {
  const text = 'see https://example.org/a?b and more'
  const preview = { 'canonical-url': '', 'matched-text': 'https://example.org/a?b', title: 'A' }
  const getUrlInfo = vi.fn(async () => preview)
  const withPreview = { text, matchedText: preview['matched-text'], title: 'A', previewType: 0 }
  expect(asRead(await generate({ text }, { getUrlInfo }))).toMatchObject({ extendedTextMessage: withPreview })
  expect(getUrlInfo.mock.calls).toEqual([['https://example.org/a?b']])

  const plain = { extendedTextMessage: { text }, ...withSecret }
  // `linkPreview: null` switches the preview off, while leaving it out, as above, asks for one.
  expect(asRead(await generate({ text, linkPreview: null }, { getUrlInfo }))).toEqual(plain)
  getUrlInfo.mockRejectedValue(new Error('no such page'))
  expect(asRead(await generate({ text }, { getUrlInfo }))).toEqual(plain)
})

// Each path is followed by endings that must not become part of the link, some of them invisible
// direction marks. Some paths themselves end in characters that a greedy cleanup would take away:
// `/Anna_(film)` needs its closing bracket, so from `/Anna_(film))` only the last one goes, and
// `==`, `/` and `-` stay too.
test.each([
  ['/dana', ['', '.', ',', '!', '?', ').', '"', '*', '…', '״', '🎉', '❤️', '\u200f', '\u2069.']],
  ['/Anna_(film)', ['', '.', ')']],
  ['/?t=QUJDRA==', ['', '.']],
  ['/a/', ['', '.']],
  ['/watch?v=a_b-', ['', '.']],
  ['/חתונה', ['', '.']],
])('previews the link to %s without trailing punctuation or emoji', async (path, ends) => {
  const link = `https://example.org${path}`
  const getUrlInfo = vi.fn(async () => undefined)
  for (const end of ends) await generate({ text: `Answer at ${link}${end}` }, { getUrlInfo })
  expect(getUrlInfo.mock.calls).toEqual(ends.map(() => [link]))
})

test('a forward raises the forwarding score, and drops mentions and the sender key', async () => {
  const original = { text: 'hi', contextInfo: { forwardingScore: 2, isForwarded: true, mentionedJid: [guest] } }
  const groupKey = { groupId: group, axolotlSenderKeyDistributionMessage: messageSecret }
  const message = { senderKeyDistributionMessage: groupKey, extendedTextMessage: original }
  const stored = { key, message: { ephemeralMessage: { message } } }
  expect(asRead(await generate({ forward: stored }))).toEqual({
    extendedTextMessage: { text: 'hi', contextInfo: { forwardingScore: 3, isForwarded: true } },
    ...withSecret,
  })
  // The stored message must keep its score of 2. If forwarding raised it in place, each forward of
  // the same message would count up further.
  expect(original.contextInfo.forwardingScore).toBe(2)

  const forward = async (content: AnyMessageContent) => asRead(await generate(content)).extendedTextMessage
  const own = { key: { ...key, fromMe: true }, message: { conversation: 'hi' } }
  // An own message starts no forwarding count unless forced, which gives 0 + 1 = 1. The plain
  // `conversation` becomes an `extendedTextMessage`, since a bare string has no place for context
  // info.
  expect(await forward({ forward: own })).toEqual({ text: 'hi', contextInfo: {} })
  expect(await forward({ forward: own, force: true })).toMatchObject({ contextInfo: { forwardingScore: 1 } })
})

test("a quote has its author's JID without device, and the original without context info", async () => {
  const contextOf = async (quoted: WAMessage, jid = group) =>
    (await generate({ text: 'so?' }, { quoted }, jid)).message?.extendedTextMessage?.contextInfo
  // The original is itself a quote, of `A0`, and has a secret. Neither may show up in the new
  // quote.
  const quoted = {
    key: { remoteJid: group, fromMe: false, id: 'A1', participant: '4922:3@s.whatsapp.net' },
    message: {
      extendedTextMessage: { text: 'hi', contextInfo: { stanzaId: 'A0' } },
      messageContextInfo: { messageSecret },
    },
  }
  const context = { participant: guest, stanzaId: 'A1', quotedMessage: { extendedTextMessage: { text: 'hi' } } }
  expect(await contextOf(quoted)).toEqual(context)
  expect(await contextOf(quoted, guest)).toEqual({ ...context, remoteJid: group })
  // For an own message `userJid` is the author, even though the key still names the guest as
  // participant.
  expect(await contextOf({ ...quoted, key: { ...quoted.key, fromMe: true } })).toMatchObject({
    participant: '4911@s.whatsapp.net',
  })
  expect(await contextOf(quoted, '1@newsletter')).toBeUndefined()
})

test("an empty `mentionedJid` in the caller's context info overrides `mentions`", async () => {
  // The mentions are put in first and the caller's context info over them, so the empty list
  // replaces `[guest]`. Empty lists take no bytes when encoded, hence no `mentionedJid` after
  // decoding. `nonJidMentions: 0` stays from the mentions step.
  const message = await generate({ text: 'hi', mentions: [guest], contextInfo: { mentionedJid: [] } })
  expect(asRead(message).extendedTextMessage).toEqual({ text: 'hi', contextInfo: { nonJidMentions: 0 } })
})

test('messages made from one content share nothing', async () => {
  // A proto instance rather than a plain object, since conversion with `fromObject` could hand an
  // instance through without copying it.
  const contextInfo = proto.ContextInfo.create({ forwardingScore: 9 })
  const content = { text: 'hi', mentions: [guest], contextInfo }
  // Adds an expiry and a quote to the first message. If both messages held the caller's context
  // object, `expiration` and `stanzaId` would turn up in the second, whose comparison is strict.
  const first = asRead(await generate(content, { ephemeralExpiration: 60, quoted: { key, message: {} } }))
  const second = asRead(await generate(content))
  const context = { mentionedJid: [guest], nonJidMentions: 0, forwardingScore: 9 }
  expect(first).toMatchObject({ extendedTextMessage: { contextInfo: { ...context, expiration: 60, stanzaId: 'A1' } } })
  expect(second).toEqual({ extendedTextMessage: { text: 'hi', contextInfo: context }, ...withSecret })
})
