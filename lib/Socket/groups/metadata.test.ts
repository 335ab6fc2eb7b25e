import { expect, test } from 'vitest'
import type { BinaryNode } from '../../WABinary/types'
import { node } from '../nodes'
import { extractGroupMetadata } from './metadata'

const answer = (...content: BinaryNode[]) => node('iq', {}, content)

test('parses the metadata of a group', () => {
  const group = node(
    'group',
    { id: '1', addressing_mode: 'lid', subject: 'Party', creator: '2:3@lid', creation: '17' },
    [
      node('participant', { jid: '2@lid', phone_number: '200@s.whatsapp.net', type: 'superadmin' }),
      node('participant', { jid: '300@s.whatsapp.net', phone_number: '300@s.whatsapp.net', lid: '3@lid', type: '' }),
      node('description', { id: 'D1', participant: '2:3@lid' }, [node('body', {}, Buffer.from('Há festa'))]),
      node('member_add_mode', {}, Buffer.from('all_member_add')),
      node('membership_approval_mode'),
      node('announcement'),
      node('ephemeral', { expiration: '86400' }),
    ],
  )
  expect(extractGroupMetadata(answer(group))).toStrictEqual({
    id: '1@g.us',
    addressingMode: 'lid',
    subject: 'Party',
    size: 2,
    creation: 17,
    owner: '2@lid',
    desc: 'Há festa',
    descId: 'D1',
    descOwner: '2@lid',
    restrict: false,
    announce: true,
    isCommunity: false,
    isCommunityAnnounce: false,
    joinApprovalMode: true,
    memberAddMode: true,
    participants: [
      { id: '2@lid', phoneNumber: '200@s.whatsapp.net', admin: 'superadmin' },
      { id: '300@s.whatsapp.net', lid: '3@lid', admin: null },
    ],
    ephemeralDuration: 86400,
  })
})

test.each<[string, BinaryNode | undefined, string, number]>([
  ['an error reply', answer(node('error', { code: '403', text: 'forbidden' })), 'forbidden', 403],
  ['no reply', undefined, 'Invalid group metadata response: missing <group> node', 500],
  ['a group without an id', answer(node('group')), 'Invalid group metadata response: missing group id', 500],
])('parsing the metadata throws on %s', (_name, reply, message, statusCode) => {
  expect(() => extractGroupMetadata(reply)).toThrow(expect.objectContaining({ message, output: { statusCode } }))
})
