import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { proto } from '../../../ZIZidur'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import type { BinaryNode } from '../../WABinary/types'
import { makeSocket } from '../core'
import { node } from '../nodes'
import { logger, type ScriptedCore, scriptedCore } from '../test-core'
import { type GroupsSocket, makeGroupsSocket } from './index'

vi.mock('../core')

let core: ScriptedCore
let socket: GroupsSocket
/** The events emitted so far. */
let emitted: unknown[][]

beforeEach(() => {
  core = scriptedCore()
  vi.mocked(makeSocket).mockReturnValue(core as never)
  socket = makeGroupsSocket({ ...DEFAULT_CONNECTION_CONFIG, auth: core.authState, logger })
  emitted = []
  for (const event of ['messages.update', 'messages.upsert', 'groups.update'] as const) {
    core.ev.on(event, payload => emitted.push([event, payload]))
  }
})

const answer = (...content: BinaryNode[]) => node('iq', { from: '1@g.us' }, content)
const silent = { output: { statusCode: 408 } }

const inviteCode = node('invite', { code: 'code' })
const joinRequest = { jid: '2@lid', request_method: 'InviteLink', request_time: '17' }

test.each<[string, () => Promise<unknown>, 'get' | 'set', string, BinaryNode, BinaryNode?, unknown?]>([
  [
    'fetch the invite code',
    () => socket.groupInviteCode('1@g.us'),
    'get',
    '1@g.us',
    node('invite'),
    inviteCode,
    'code',
  ],
  [
    'revoke the invite code',
    () => socket.groupRevokeInvite('1@g.us'),
    'set',
    '1@g.us',
    node('invite'),
    inviteCode,
    'code',
  ],
  [
    'fetch the group of an invite code',
    () => socket.groupGetInviteInfo('code'),
    'get',
    '@g.us',
    inviteCode,
    node('group', { id: '1', subject: 'Party' }),
    expect.objectContaining({ id: '1@g.us', subject: 'Party' }),
  ],
  [
    'fetch the pending join requests',
    () => socket.groupRequestParticipantsList('1@g.us'),
    'get',
    '1@g.us',
    node('membership_approval_requests'),
    node('membership_approval_requests', {}, [node('membership_approval_request', joinRequest)]),
    [joinRequest],
  ],
  [
    'approve join requests',
    () => socket.groupRequestParticipantsUpdate('1@g.us', ['2@lid', '3@lid'], 'approve'),
    'set',
    '1@g.us',
    node('membership_requests_action', {}, [
      node('approve', {}, [node('participant', { jid: '2@lid' }), node('participant', { jid: '3@lid' })]),
    ]),
    node('membership_requests_action', {}, [
      node('approve', {}, [node('participant', { jid: '2@lid' }), node('participant', { jid: '3@lid', error: '404' })]),
    ]),
    [
      { status: '200', jid: '2@lid' },
      { status: '404', jid: '3@lid' },
    ],
  ],
  [
    'let only admins send',
    () => socket.groupSettingUpdate('1@g.us', 'announcement'),
    'set',
    '1@g.us',
    node('announcement'),
  ],
  [
    'let only admins add members',
    () => socket.groupMemberAddMode('1@g.us', 'admin_add'),
    'set',
    '1@g.us',
    node('member_add_mode', {}, 'admin_add'),
  ],
  [
    'let admins approve new members',
    () => socket.groupJoinApprovalMode('1@g.us', 'on'),
    'set',
    '1@g.us',
    node('membership_approval_mode', {}, [node('group_join', { state: 'on' })]),
  ],
])('sends the request and parses the reply: %s', async (_name, call, type, to, request, reply, result) => {
  core.answer.mockReturnValue(reply ? answer(reply) : answer())
  expect(await call()).toEqual(result)
  expect(core.sent).toEqual([node('iq', { type, xmlns: 'w:g2', to }, [request])])
})

test('accepting an invite message joins the group and marks the invite as used', async () => {
  const invite = proto.Message.GroupInviteMessage.create({
    groupJid: '1@g.us',
    inviteCode: 'code',
    inviteExpiration: 1700000000,
    groupName: 'Party',
  })
  const key = { remoteJid: '200@s.whatsapp.net', id: 'invite' }
  await expect(socket.groupAcceptInviteV4(key, invite)).rejects.toMatchObject(silent)
  core.ev.flush()
  expect(emitted).toEqual([])

  core.answer.mockReturnValue(answer())
  expect(await socket.groupAcceptInviteV4(key, invite)).toBe('1@g.us')
  expect(core.sent.at(-1)?.content).toEqual([
    node('accept', { code: 'code', expiration: '1700000000', admin: '200@s.whatsapp.net' }),
  ])
  core.ev.flush()
  const used = { groupJid: '1@g.us', groupName: 'Party', inviteCode: '', inviteExpiration: 0 }
  const joined = {
    key: { remoteJid: '1@g.us', participant: '200@s.whatsapp.net', fromMe: false },
    messageStubType: proto.WebMessageInfo.StubType.GROUP_PARTICIPANT_ADD,
    messageStubParameters: [JSON.stringify(core.user)],
  }
  expect(emitted).toMatchObject([
    ['messages.upsert', { messages: [joined], type: 'notify' }],
    ['messages.update', [{ key, update: { message: { groupInviteMessage: used } } }]],
  ])
  expect(invite.inviteCode).toBe('code')

  emitted = []
  await socket.groupAcceptInviteV4('200@s.whatsapp.net', invite)
  core.ev.flush()
  expect(emitted.map(([event]) => event)).toEqual(['messages.upsert'])
})

test('an incomplete invite rejects without a request, a used one is left to the server to refuse', async () => {
  const usedUp = { groupJid: '1@g.us', inviteCode: '', inviteExpiration: 0 }
  for (const name of Object.keys(usedUp)) {
    const accepting = socket.groupAcceptInviteV4('200@s.whatsapp.net', { ...usedUp, [name]: undefined })
    await expect(accepting).rejects.toMatchObject({ output: { statusCode: 400 } })
  }
  expect(core.sent).toEqual([])
  await expect(socket.groupAcceptInviteV4('200@s.whatsapp.net', usedUp)).rejects.toMatchObject(silent)
  expect(core.sent).toHaveLength(1)
})

test('joining, leaving and changing a group fail without a reply', async () => {
  await expect(socket.groupAcceptInvite('code')).rejects.toMatchObject(silent)
  await expect(socket.groupLeave('1@g.us')).rejects.toMatchObject(silent)
  await expect(socket.groupParticipantsUpdate('1@g.us', ['2@lid'], 'add')).rejects.toMatchObject(silent)
  await expect(socket.groupToggleEphemeral('1@g.us', 0)).rejects.toMatchObject(silent)
  expect(await socket.groupRevokeInviteV4('1@g.us', '2@lid')).toBe(false)
})

test('refetches all groups when they are dirty, and cleans the bit only after a reply', async () => {
  const mark = (type: string) => core.ws.emit('CB:ib,,dirty', node('ib', {}, [node('dirty', { type })]))
  mark('communities')
  mark('groups')
  await eventually(() => expect(core.sent).toHaveLength(1))

  const groups = [node('group', { id: '1' }), node('group', {}), node('group', { id: '2' })]
  core.answer.mockReturnValue(answer(node('groups', {}, groups)))
  mark('groups')
  await eventually(() => expect(core.sent).toHaveLength(3))
  expect(core.sent[2]?.content).toEqual([node('clean', { type: 'groups' })])
  expect(emitted).toMatchObject([['groups.update', [{ id: '1@g.us' }, { id: '2@g.us' }]]])
})

test('a new description carries the id of the previous one, and an empty one removes it', async () => {
  core.answer.mockReturnValue(answer(node('group', { id: '1' }, [node('description', { id: 'old' })])))
  await socket.groupUpdateDescription('1@g.us', 'Há festa')
  await socket.groupUpdateDescription('1@g.us')
  expect(core.sent.filter((_, index) => index % 2).map(({ content }) => content)).toEqual([
    [
      node('description', { id: expect.stringMatching(/^3EB0/), prev: 'old' }, [
        node('body', {}, Buffer.from('Há festa')),
      ]),
    ],
    [node('description', { delete: 'true', prev: 'old' })],
  ])
})
