import { createHmac, hkdfSync } from 'node:crypto'
import { expect, test } from 'vitest'
import { proto } from '../../ZIZidur'
import { getMessageReportingToken, shouldIncludeReportingToken } from './reporting-utils'

const messageSecret = Buffer.alloc(32, 9)
const message = proto.Message.fromObject({ messageContextInfo: { messageSecret } })
const key = { id: 'ABCD', fromMe: true, remoteJid: '123@s.whatsapp.net' }
const bytes = (hex: string) => Buffer.from(hex.replaceAll(' ', ''), 'hex')

function tokenOver(content: string, { info = 'ABCD123@s.whatsapp.net123@s.whatsapp.netReport Token' } = {}) {
  const macKey = Buffer.from(hkdfSync('sha256', messageSecret, Buffer.alloc(32), info, 32))
  const token = createHmac('sha256', macKey).update(bytes(content)).digest().subarray(0, 16)
  return { tag: 'reporting', attrs: {}, content: [{ tag: 'reporting_token', attrs: { v: '2' }, content: token }] }
}

test.each([
  ['a plain field', '0A 03 61 62 63', '0A 03 61 62 63'],
  [
    'context info without its stanza id, with adjusted lengths',
    '32 0D 0A 02 68 69 8A 01 06 0A 01 78 B0 01 01',
    '32 0A 0A 02 68 69 8A 01 03 B0 01 01',
  ],
  [
    'fields in the order of their numbers',
    '32 0D 0A 02 68 69 8A 01 06 0A 01 78 B0 01 01 0A 03 61 62 63',
    '0A 03 61 62 63 32 0A 0A 02 68 69 8A 01 03 B0 01 01',
  ],
  [
    'repeated fields in their encoded order',
    '8A 03 11 0A 02 EE FF 12 01 51 1A 03 0A 01 41 1A 03 0A 01 42',
    '8A 03 0D 12 01 51 1A 03 0A 01 41 1A 03 0A 01 42',
  ],
  ['a message in a wrapper', 'BA 03 07 0A 05 0A 03 61 62 63', 'BA 03 07 0A 05 0A 03 61 62 63'],
  ['a revoke with its whole key', '62 07 0A 03 1A 01 58 10 00', '62 07 0A 03 1A 01 58 10 00'],
  ['nested messages only if they have a reported field', '0A 01 61 32 03 8A 01 00', '0A 01 61'],
])('the reporting token covers %s', (_what, encoded, content) => {
  expect(getMessageReportingToken(bytes(encoded), message, key)).toEqual(tokenOver(content))
})

test.each([
  ['a message with nothing but its secret', '9A 02 02 1A 00'],
  ['an unterminated protobuf group', '0A 01 61 03'],
  ['a length past the end', '0A 05 61'],
  ['a length past the end of an inner record', '32 03 0A 05 61'],
  ['an overlong varint', '0A 01 61 80 80 80 80 80 80 01'],
  ['a length beyond 32 bits', '0A 80 80 80 80 10'],
])('gives no reporting token for %s', (_what, encoded) => {
  expect(getMessageReportingToken(bytes(encoded), message, key)).toBeUndefined()
})

test('derives the token key from participant and chat, in reverse order for own messages', () => {
  const received = { id: 'ABCD', fromMe: false, remoteJid: 'chat', participant: 'author' }
  const changed = { ...received, fromMe: true }
  const report = (key: typeof received) => getMessageReportingToken(bytes('0A 01 61'), message, key)
  expect(report(received)).toEqual(tokenOver('0A 01 61', { info: 'ABCDauthorchatReport Token' }))
  expect(report(changed)).toEqual(tokenOver('0A 01 61', { info: 'ABCDchatauthorReport Token' }))
})

test('a reaction gets no reporting token, but a reaction in a view-once wrapper does', () => {
  const reaction = { reactionMessage: { text: 'x' } }
  const wrapped = { viewOnceMessage: { message: reaction } }
  expect(shouldIncludeReportingToken(proto.Message.fromObject(reaction))).toBe(false)
  expect(shouldIncludeReportingToken(proto.Message.fromObject(wrapped))).toBe(true)
})
