import { expect, it } from 'vitest'
import { extensionForMediaMessage, mediaMessageSHA256B64 } from './media-naming'

it('names the file of a message by its type and its hash', () => {
  const audioMessage = { mimetype: 'audio/ogg; codecs=opus', fileSha256: Buffer.of(1, 2, 3) }
  const message = { messageContextInfo: {}, audioMessage }
  expect([extensionForMediaMessage(message), mediaMessageSHA256B64(message)]).toEqual(['ogg', 'AQID'])
  expect(extensionForMediaMessage({ ephemeralMessage: { message } })).toBe('ogg')
  expect(extensionForMediaMessage({ locationMessage: {} })).toBe('.jpeg')
  expect(mediaMessageSHA256B64({ conversation: 'Hello' })).toBeUndefined()
})
