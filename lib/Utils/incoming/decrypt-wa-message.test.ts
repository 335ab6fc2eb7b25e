import { pino } from 'pino'
import { expect, test, vi } from 'vitest'
import { proto } from '../../../ZIZidur'
import type { SignalRepository } from '../../Types/signal'
import type { BinaryNode } from '../../WABinary/types'
import { encodeNewsletterMessage, encodeWAMessage } from '../records/message-plaintext'
import { decryptMessageNode } from './decrypt-wa-message'
import { NO_MESSAGE_FOUND_ERROR_TEXT } from './stanza-errors'

/** A fake cipher: returns the bytes unchanged, or rejects with the text after "fail: ". */
const read = async (bytes: Uint8Array) => {
  const text = Buffer.from(bytes).toString()
  if (text.startsWith('fail: ')) throw new Error(text.slice(6))
  return bytes
}
const repository = {
  decryptMessage: ({ ciphertext }) => read(ciphertext),
  decryptGroupMessage: ({ msg }) => read(msg),
  processSenderKeyDistributionMessage: async () => {
    throw new Error('a bad sender key')
  },
} as Partial<SignalRepository> as SignalRepository

const enc = (type: string, content: proto.Message | string): BinaryNode => ({
  tag: 'enc',
  attrs: { type },
  content: typeof content === 'string' ? Buffer.from(`fail: ${content}`) : encodeWAMessage(content),
})
const text = { conversation: 'Yes!' }
const senderKey = { senderKeyDistributionMessage: { groupId: '1@g.us' } }
const certificate = (content: Uint8Array): BinaryNode => ({ tag: 'verified_name', attrs: {}, content })
const plain: BinaryNode = { tag: 'plaintext', attrs: {}, content: encodeNewsletterMessage(text) }

test.each<[string, BinaryNode[], string | undefined, string | undefined]>([
  ['decrypts a text', [enc('msg', text)], 'Yes!', undefined],
  [
    "unwraps the copy of another own device's message",
    [enc('msg', { deviceSentMessage: { message: text } })],
    'Yes!',
    undefined,
  ],
  ['decrypts a group message beside its sender key', [enc('pkmsg', senderKey), enc('skmsg', text)], 'Yes!', undefined],
  [
    'reports a group message that fails to decrypt beside its sender key',
    [enc('pkmsg', senderKey), enc('skmsg', 'no key')],
    undefined,
    'no key',
  ],
  ['decrypts a text beside a part of unknown type', [enc('msmsg', text), enc('msg', text)], 'Yes!', undefined],
  [
    'decrypts the text of a business with a broken certificate',
    [certificate(Buffer.of(10, 200)), enc('msg', text)],
    'Yes!',
    undefined,
  ],
  [
    'reports the part that fails to decrypt, not the duplicate beside it',
    [enc('pkmsg', 'Key used already or never filled'), enc('skmsg', 'no key')],
    undefined,
    'no key',
  ],
  [
    'decrypts a text behind nine other children',
    [...Array(9).fill({ tag: 'meta', attrs: {} }), enc('msg', text)],
    'Yes!',
    undefined,
  ],
  ['reports an unknown encryption type', [enc('msmsg', text)], undefined, 'Unknown e2e type: msmsg'],
  ['ignores unencrypted text from a person', [plain], undefined, NO_MESSAGE_FOUND_ERROR_TEXT],
  ['reports a stanza without content', [], undefined, NO_MESSAGE_FOUND_ERROR_TEXT],
  [
    'reports no error for a view-once message that only the phone can open',
    [{ tag: 'unavailable', attrs: { type: 'view_once' } }],
    undefined,
    undefined,
  ],
])('%s', async (_, content, conversation, failure) => {
  const stanza = { tag: 'message', attrs: { id: 'A', from: '200@s.whatsapp.net', t: '1' }, content }
  const { fullMessage, decrypt } = decryptMessageNode(
    stanza,
    '100:7@s.whatsapp.net',
    '',
    repository,
    pino({ level: 'silent' }),
  )
  await decrypt()
  expect(fullMessage.message?.conversation || undefined).toBe(conversation)
  expect(fullMessage.messageStubParameters?.[0]).toBe(failure)
  expect(fullMessage.messageStubType).toBe(failure && proto.WebMessageInfo.StubType.CIPHERTEXT)
})

test.each([
  ['sender keys', enc('msg', senderKey), { decrypted: 3, senderKeys: 1, logged: 1 }],
  ['group messages', enc('skmsg', 'no key'), { decrypted: 1, senderKeys: 0, logged: 1 }],
  ['forgeries', enc('msg', 'Bad MAC'), { decrypted: 3, senderKeys: 0, logged: 3 }],
  ['broken certificates', certificate(Buffer.of(10, 200)), { decrypted: 0, senderKeys: 0, logged: 1 }],
])('of 300 %s in one stanza only the first few cause work', async (_, child, work) => {
  const decryptMessage = vi.fn(repository.decryptMessage)
  const decryptGroupMessage = vi.fn(repository.decryptGroupMessage)
  const processSenderKeyDistributionMessage = vi.fn(repository.processSenderKeyDistributionMessage)
  const write = vi.fn()
  const stanza = { tag: 'message', attrs: { id: 'A', from: '200@s.whatsapp.net' }, content: Array(300).fill(child) }
  const counting = { ...repository, decryptMessage, decryptGroupMessage, processSenderKeyDistributionMessage }
  await decryptMessageNode(stanza, '100:7@s.whatsapp.net', '', counting, pino({}, { write })).decrypt()
  expect({
    decrypted: decryptMessage.mock.calls.length + decryptGroupMessage.mock.calls.length,
    senderKeys: processSenderKeyDistributionMessage.mock.calls.length,
    logged: write.mock.calls.length,
  }).toEqual(work)
})

test.each([
  [
    'stores the LID of a stanza and migrates the session to it',
    { sender_lid: '2000@lid' },
    null,
    ['2000@lid', 'moved to 2000@lid'],
  ],
  ['does not store a LID that is already mapped', { sender_lid: '2000@lid' }, '2000@lid', []],
  ["does not store the recipient's LID as the sender's", { peer_recipient_lid: '3000@lid' }, null, []],
])('%s', async (_, attrs, known, expected) => {
  const events: string[] = []
  const lidMapping = {
    getLIDForPN: async () => known,
    storeLIDPNMappings: async ([pair]: { lid: string }[]) => events.push(pair!.lid),
  }
  const migrateSession = async (_: string, to: string) => events.push(`moved to ${to}`)
  const stanza = {
    tag: 'message',
    attrs: { id: 'A', from: '200@s.whatsapp.net', ...attrs },
    content: [enc('msg', text)],
  }
  const { decrypt } = decryptMessageNode(
    stanza,
    '100:7@s.whatsapp.net',
    '',
    { ...repository, lidMapping, migrateSession } as unknown as SignalRepository,
    pino({ level: 'silent' }),
  )
  await decrypt()
  expect(events).toEqual(expected)
})
