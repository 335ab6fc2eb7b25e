import { expect, it } from 'vitest'
import type { proto } from '../../../ZIZidur'
import type { WAMessage, WAMessageKey } from '../../Types/message'
import {
  aggregateMessageKeysNotFromMe,
  extractMessageContent,
  getContentType,
  normalizeMessageContent,
  updateMessageWithEventResponse,
  updateMessageWithPollUpdate,
  updateMessageWithReaction,
} from './message-records'

it('unwraps a message from at most five nested wrappers', () => {
  const wrap = (message: proto.Message, levels: number): proto.Message =>
    levels ? { viewOnceMessage: { message: wrap(message, levels - 1) } } : message
  const image = { imageMessage: {} }
  expect(normalizeMessageContent(wrap(image, 5))).toBe(image)
  expect(normalizeMessageContent(wrap(image, 6))).toEqual(wrap(image, 1))
})

it('returns the content type of a message', () => {
  expect(getContentType({ messageContextInfo: {}, senderKeyDistributionMessage: {}, imageMessage: {} })).toBe(
    'imageMessage',
  )
  expect(getContentType({ messageContextInfo: {}, call: {} })).toBeUndefined()
  expect(getContentType({ videoMessage: {}, conversation: null, imageMessage: {}, audioMessage: {} })).toBe(
    'imageMessage',
  )
})

it('extracts the header or text of a message with buttons', () => {
  const imageMessage = { caption: 'hi' }
  const contents: [proto.Message, proto.Message][] = [
    [{ buttonsMessage: { imageMessage, contentText: 'x' } }, { imageMessage }],
    [{ buttonsMessage: { contentText: 'x' } }, { conversation: 'x' }],
    [{ templateMessage: { hydratedTemplate: { hydratedContentText: 'x' } } }, { conversation: 'x' }],
    [{ templateMessage: { fourRowTemplate: {} } }, { conversation: '' }],
    [{ ephemeralMessage: { message: { imageMessage } } }, { imageMessage }],
  ]
  for (const [content, expected] of contents) expect(extractMessageContent(content)).toEqual(expected)
})

it('keeps the last vote of each voter, and none that is withdrawn', () => {
  const vote = (remoteJid: string, ...options: number[]) => ({
    pollUpdateMessageKey: { remoteJid },
    vote: { selectedOptions: options.map(option => Uint8Array.of(option)) },
  })
  const record = { pollUpdates: [] }
  for (const update of [vote('ann', 1), vote('bob', 1), vote('ann', 2), vote('bob')]) {
    updateMessageWithPollUpdate(record, update)
  }
  expect(record.pollUpdates).toEqual([vote('ann', 2)])
})

it('keeps one reaction, vote and event response per person, by PN or by LID', () => {
  const [pn, lid] = ['200@s.whatsapp.net', '2000@lid']
  const group = { remoteJid: '1@g.us' }
  const cases: [keys: WAMessageKey[], entries: number][] = [
    [[{ remoteJid: pn }, { remoteJid: lid, remoteJidAlt: pn }], 1],
    [
      [
        { remoteJid: pn, remoteJidAlt: lid },
        { remoteJid: lid, participant: '' },
      ],
      1,
    ],
    [[{ remoteJid: pn }, { remoteJid: lid }, { remoteJid: pn, remoteJidAlt: lid }], 1],
    [
      [
        { ...group, participant: pn },
        { ...group, participant: lid, participantAlt: pn },
      ],
      1,
    ],
    [
      [
        { ...group, participant: pn },
        { ...group, participant: '3000@lid' },
      ],
      2,
    ],
    [
      [
        { remoteJid: 'status@broadcast', participant: pn },
        { remoteJid: 'status@broadcast', participant: lid, remoteJidAlt: pn },
        { remoteJid: 'status@broadcast', participant: '3000@lid' },
      ],
      2,
    ],
    // The host's own entry, in the guest's chat
    [[{ remoteJid: pn }, { remoteJid: pn, fromMe: true }, { remoteJid: lid, remoteJidAlt: pn, fromMe: true }], 2],
  ]
  const vote = { selectedOptions: [Uint8Array.of(1)] }
  for (const [keys, entries] of cases) {
    const record: Pick<WAMessage, 'reactions' | 'pollUpdates' | 'eventResponses'> = {}
    for (const key of keys) {
      updateMessageWithReaction(record, { key, text: '👍' })
      updateMessageWithPollUpdate(record, { pollUpdateMessageKey: key, vote })
      updateMessageWithEventResponse(record, { eventResponseMessageKey: key })
    }
    const { reactions, pollUpdates, eventResponses } = record
    expect([keys, reactions?.length, pollUpdates?.length, eventResponses?.length]).toEqual([
      keys,
      entries,
      entries,
      entries,
    ])
  }
})

it('groups the messages of others by chat and sender', () => {
  const keys = [
    { remoteJid: 'a', fromMe: true, id: '0' },
    { remoteJid: 'a', id: '1' },
    { remoteJid: 'g', participant: 'p', id: '2' },
    { remoteJid: 'a', id: '3' },
  ]
  expect(aggregateMessageKeysNotFromMe(keys)).toEqual([
    { jid: 'a', participant: undefined, messageIds: ['1', '3'] },
    { jid: 'g', participant: 'p', messageIds: ['2'] },
  ])
})
