import { expect, it } from 'vitest'
import type { proto } from '../../../ZIZidur'
import { cleanMessage, getChatId } from './message-keys'

const ME = '100:7@s.whatsapp.net'
const MY_LID = '1000:7@lid'

it('normalises JIDs to the user without device, and hosted users to the ordinary domain', () => {
  const cases: [string | undefined, string][] = [
    ['200:99@hosted', '200@s.whatsapp.net'],
    ['2000:99@hosted.lid', '2000@lid'],
    ['200:5@c.us', '200@s.whatsapp.net'],
    ['2000_1:5@lid', '2000@lid'],
    ['1-2@g.us', '1-2@g.us'],
    [undefined, ''],
  ]
  for (const [jid, expected] of cases) {
    const message = { key: { remoteJid: jid, participant: jid } }
    cleanMessage(message, ME, MY_LID)
    expect(message.key).toEqual({ remoteJid: expected, participant: expected })
  }
})

it('converts the target key of a reaction, vote or event response to our perspective', () => {
  const chat = '200@s.whatsapp.net'
  /** Who sent it, the target key as they wrote it, and the key from our perspective. */
  const cases: [fromMe: boolean, target: proto.MessageKey, seen: proto.MessageKey][] = [
    [false, { remoteJid: '100@s.whatsapp.net' }, { fromMe: true, remoteJid: chat, participant: '' }],
    [
      false,
      { remoteJid: '1@g.us', participant: '1000@lid' },
      { fromMe: true, remoteJid: chat, participant: '1000@lid' },
    ],
    [false, { remoteJid: '100@s.whatsapp.net', fromMe: true }, { fromMe: false, remoteJid: chat, participant: '' }],
    [false, {}, { fromMe: false, remoteJid: chat, participant: '' }],
    [true, { remoteJid: '300@s.whatsapp.net' }, { remoteJid: '300@s.whatsapp.net' }],
  ]
  for (const [fromMe, target, seen] of cases) {
    const message = {
      key: { remoteJid: '200:3@s.whatsapp.net', fromMe },
      message: {
        ephemeralMessage: {
          message: {
            reactionMessage: { key: { ...target } },
            pollUpdateMessage: { pollCreationMessageKey: { ...target } },
            encEventResponseMessage: { eventCreationMessageKey: { ...target } },
          },
        },
      },
    }
    cleanMessage(message, ME, target.participant ? MY_LID : undefined)
    const { reactionMessage, pollUpdateMessage, encEventResponseMessage } = message.message.ephemeralMessage.message
    const targets = [pollUpdateMessage.pollCreationMessageKey, encEventResponseMessage.eventCreationMessageKey]
    expect([reactionMessage.key, ...targets]).toEqual([seen, seen, seen])
  }
})

it('finds the chat of a message', () => {
  expect(getChatId({ remoteJid: 'status@broadcast' })).toBe('status@broadcast')
  expect(getChatId({ remoteJid: '1@broadcast', participant: '2@lid' })).toBe('2@lid')
  expect(getChatId({ remoteJid: '1@broadcast', fromMe: true })).toBe('1@broadcast')
  expect(() => getChatId({ remoteJid: '1@broadcast' })).toThrow('missing participant')
  expect(() => getChatId({ id: '1' })).toThrow('missing remoteJid')
})
