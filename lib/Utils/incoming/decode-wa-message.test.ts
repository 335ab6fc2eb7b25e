import { expect, test } from 'vitest'
import type { BinaryNode } from '../../WABinary/types'
import { decodeMessageNode } from './decode-wa-message'

const ME = '100:7@s.whatsapp.net'
const MY_LID = '1000:7@lid'

const decode = (attrs: BinaryNode['attrs'], lid = MY_LID) =>
  decodeMessageNode({ tag: 'message', attrs: { id: 'A', t: '1700000000', ...attrs } }, ME, lid)

test.each([
  // A guest sends, by PN or by LID
  [{ from: '200:5@s.whatsapp.net', sender_lid: '2000@lid' }, '200:5@s.whatsapp.net', false, '2000@lid'],
  [{ from: '2000:5@lid', sender_pn: '200@s.whatsapp.net' }, '2000:5@lid', false, '200@s.whatsapp.net'],
  // The host sends from the phone: the alternate JID is the guest's, never the host's own
  [
    { from: '100@s.whatsapp.net', recipient: '200@s.whatsapp.net', sender_lid: '1000@lid' },
    '200@s.whatsapp.net',
    true,
    undefined,
  ],
  [
    {
      from: '1000@lid',
      recipient: '2000@lid',
      sender_pn: '100@s.whatsapp.net',
      peer_recipient_pn: '200@s.whatsapp.net',
    },
    '2000@lid',
    true,
    '200@s.whatsapp.net',
  ],
  [{ from: '100@s.whatsapp.net', recipient: '1@bot' }, '100@s.whatsapp.net', true, undefined],
  [{ from: '1@newsletter' }, '1@newsletter', false, undefined],
  [{ from: 'status@broadcast', participant: '1000@lid' }, 'status@broadcast', false, undefined],
])('%j is in the chat %s', (attrs, remoteJid, fromMe, remoteJidAlt) => {
  const { fullMessage, author } = decode(attrs)
  expect(fullMessage.key).toMatchObject({ remoteJid, fromMe, id: 'A' })
  expect(fullMessage.key.remoteJidAlt).toBe(remoteJidAlt)
  expect(author).toBe('participant' in attrs ? attrs.participant : attrs.from)
})

test('a member of a group is known by both addresses', () => {
  const attrs = { from: '1@g.us', participant: '1000:3@lid', participant_pn: '100@s.whatsapp.net' }
  const { fullMessage, sender } = decode(attrs)
  expect(sender).toBe('1@g.us')
  expect(fullMessage.key).toMatchObject({
    fromMe: true,
    participant: '1000:3@lid',
    participantAlt: '100@s.whatsapp.net',
    addressingMode: 'lid',
  })
})

test.each([
  [{ id: '', from: '200@s.whatsapp.net' }, 'Invalid message stanza: missing id attribute'],
  [{}, 'Invalid message stanza: missing from attribute'],
  [{ from: '1@g.us' }, 'No participant in group message'],
  [{ from: 'somewhere' }, 'Unknown message type'],
  // A stranger can't impersonate the host, even while the host has no LID
  [{ from: '200@s.whatsapp.net', recipient: '300@s.whatsapp.net' }, 'receipient present, but msg not from me'],
  [{ from: '@lid', recipient: '300@s.whatsapp.net' }, 'receipient present, but msg not from me'],
])('%j is refused', (attrs, message) => {
  expect(() => decode(attrs, '')).toThrow(message)
})
