/*
 * Generates a text message for a single person and for a group, and checks the record that comes
 * back.
 */
import { expect, test, vi } from 'vitest'
import { proto } from '../../ZIZidur'
import type { WAMessage } from '../Types/message'
import type { AnyMessageContent, MessageFromContentOptions } from '../Types/message-content'
import { generateWAMessage } from './messages'

const me = '4911:7@s.whatsapp.net'
const guest = '4922@s.whatsapp.net'
const group = '123@g.us'

/**
 * `options` is spread last, so a test can replace the sender or the upload mock.
 */
const generate = (content: AnyMessageContent, options: Partial<MessageFromContentOptions> = {}, jid = guest) =>
  generateWAMessage(jid, content, { userJid: me, upload: vi.fn(), ...options })

/** The message as the other side reads it. */
const asRead = ({ message }: Pick<WAMessage, 'message'>) =>
  proto.Message.toObject(proto.Message.decode(proto.Message.encode(message!).finish()), { longs: Number })

/**
 * Compares the length alone, so the bytes may differ on each run.
 */
const secret = expect.objectContaining({ length: 32 })

test('a text invitation', async () => {
  // The 999 ms show that the timestamp is cut to whole seconds, not rounded up to 1,700,000,001.
  const timestamp = new Date(1_700_000_000_999)
  const message = await generate({ text: 'hi' }, { messageId: '3EB0', timestamp })
  expect(proto.WebMessageInfo.toObject(message, { longs: Number })).toEqual({
    key: { remoteJid: guest, fromMe: true, id: '3EB0' },
    message: { extendedTextMessage: { text: 'hi' }, messageContextInfo: { messageSecret: secret } },
    messageTimestamp: 1_700_000_000,
    status: 1,
  })
  expect(await generate({ text: 'hi' }, {}, group)).toMatchObject({ participant: me })
})
