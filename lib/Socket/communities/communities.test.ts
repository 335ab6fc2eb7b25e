import { beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import type { BinaryNode } from '../../WABinary/types'
import { makeSocket } from '../core'
import { node } from '../nodes'
import { logger, type ScriptedCore, scriptedCore } from '../test-core'
import { type CommunitiesSocket, makeCommunitiesSocket } from './index'
import { extractCommunityMetadata } from './metadata'

vi.mock('../core')

let core: ScriptedCore
let socket: CommunitiesSocket

beforeEach(() => {
  core = scriptedCore()
  vi.mocked(makeSocket).mockReturnValue(core as never)
  socket = makeCommunitiesSocket({ ...DEFAULT_CONNECTION_CONFIG, auth: core.authState, logger })
})

const JID = '1@g.us'
const within = (tag: string, ...content: BinaryNode[]) => node(tag, {}, content)
const iq = (type: string, to: string, child: BinaryNode) => node('iq', { type, xmlns: 'w:g2', to }, [child])
const metadataOf = (jid: string) => iq('get', jid, node('query', { request: 'interactive' }))
const participating = iq('get', '@g.us', within('participating', node('participants'), node('description')))
const idOfLength = (length: number) => expect.stringMatching(new RegExp(`^3EB0[0-9A-F]{${length - 4}}$`))
const member = node('participant', { jid: '2@lid' })
const refused = node('participant', { jid: '2@lid', error: '403' })

/** The metadata parsed from a node that has only an id. */
const bare = {
  id: JID,
  subject: '',
  subjectTime: 0,
  size: 0,
  creation: 0,
  restrict: false,
  announce: false,
  isCommunity: false,
  isCommunityAnnounce: false,
  joinApprovalMode: false,
  memberAddMode: false,
  participants: [],
}

interface Case {
  call: () => Promise<unknown>
  /** Each request with the content of its reply. */
  exchange: [request: BinaryNode, ...reply: BinaryNode[]][]
  result?: unknown
}

const cases: Record<string, Case> = {
  'fetch the metadata': {
    call: () => socket.communityMetadata(JID),
    exchange: [
      [
        metadataOf(JID),
        node('group', { id: 'other' }),
        node(
          'community',
          { id: '1', subject: 'Club', s_o: '2:3@lid', s_t: '18', creation: '17', creator: '2:3@lid', size: '9' },
          [
            node('participant', { jid: '2@lid', phone_number: '200@s.whatsapp.net', type: 'superadmin' }),
            node('description', { id: 'D1', t: '19' }, [node('body', {}, Buffer.from('Há festa'))]),
            node('linked_parent', { jid: '7@g.us' }),
            ...['locked', 'announcement', 'parent', 'default_sub_community', 'membership_approval_mode'].map(tag =>
              node(tag),
            ),
            node('member_add_mode', {}, 'all_member_add'),
            node('ephemeral', { expiration: '86400' }),
            node('addressing_mode', {}, 'lid'),
          ],
        ),
      ],
    ],
    result: {
      id: JID,
      subject: 'Club',
      subjectOwner: '2:3@lid',
      subjectTime: 18,
      size: 1,
      creation: 17,
      owner: '2@lid',
      desc: 'Há festa',
      descId: 'D1',
      linkedParent: '7@g.us',
      restrict: true,
      announce: true,
      isCommunity: true,
      isCommunityAnnounce: true,
      joinApprovalMode: true,
      memberAddMode: true,
      participants: [{ id: '2@lid', admin: 'superadmin' }],
      ephemeralDuration: 86400,
      addressingMode: 'lid',
    },
  },
  'fetch invite info, answered with a group': {
    call: () => socket.communityGetInviteInfo('code'),
    exchange: [
      [iq('get', '@g.us', node('invite', { code: 'code' })), node('group', { id: JID }, [node('default_sub_group')])],
    ],
    result: bare,
  },
  'create a community': {
    call: () => socket.communityCreate('Club'),
    exchange: [
      [
        iq(
          'set',
          '@g.us',
          node('create', { subject: 'Club' }, [
            node('description', { id: idOfLength(12) }, [node('body', {}, Buffer.alloc(0))]),
            node('parent', { default_membership_approval_mode: 'request_required' }),
            node('allow_non_admin_sub_group_creation'),
            node('create_general_chat'),
          ]),
        ),
        node('group', { id: JID }),
      ],
      [metadataOf(JID), node('group', { id: '1', subject: 'Club' })],
    ],
    result: expect.objectContaining({ id: JID, subject: 'Club', addressingMode: 'pn' }),
  },
  'create a group, which the reply lacks': {
    call: () => socket.communityCreateGroup('Choir', ['2@lid'], JID),
    exchange: [
      [
        iq(
          'set',
          '@g.us',
          node('create', { subject: 'Choir', key: idOfLength(22) }, [member, node('linked_parent', { jid: JID })]),
        ),
      ],
    ],
    result: null,
  },
  'leave a community': {
    call: () => socket.communityLeave(JID),
    exchange: [[iq('set', '@g.us', within('leave', node('community', { id: JID })))]],
  },
  'link a group': {
    call: () => socket.communityLinkGroup('5@g.us', JID),
    exchange: [
      [iq('set', JID, within('links', node('link', { link_type: 'sub_group' }, [node('group', { jid: '5@g.us' })])))],
    ],
  },
  'unlink a group': {
    call: () => socket.communityUnlinkGroup('5@g.us', JID),
    exchange: [[iq('set', JID, node('unlink', { unlink_type: 'sub_group' }, [node('group', { jid: '5@g.us' })]))]],
  },
  'fetch the linked groups by the JID of one of them': {
    call: () => socket.communityFetchLinkedGroups('5@g.us'),
    exchange: [
      [metadataOf('5@g.us'), node('group', { id: '5' }, [node('linked_parent', { jid: JID })])],
      [
        iq('get', JID, node('sub_groups')),
        within(
          'sub_groups',
          node('group', { id: '5', subject: 'Choir', creation: '17', creator: '2:3@lid', size: '4' }),
          node('group', { id: '6@g.us' }),
          node('group'),
        ),
      ],
    ],
    result: {
      communityJid: JID,
      isCommunity: false,
      linkedGroups: [
        { id: '5@g.us', subject: 'Choir', creation: 17, owner: '2@lid', size: 4 },
        { id: '6@g.us', subject: '' },
        { subject: '' },
      ],
    },
  },
  'add members': {
    call: () => socket.communityParticipantsUpdate(JID, ['2@lid'], 'add'),
    exchange: [[iq('set', JID, within('add', member)), within('add', refused)]],
    result: [{ status: '403', jid: '2@lid', content: refused }],
  },
  'remove members': {
    call: () => socket.communityParticipantsUpdate(JID, ['2@lid'], 'remove'),
    exchange: [[iq('set', JID, node('remove', { linked_groups: 'true' }, [member])), within('remove', member)]],
    result: [{ status: '200', jid: '2@lid', content: member }],
  },
  'update the description': {
    call: () => socket.communityUpdateDescription(JID, 'New'),
    exchange: [
      [metadataOf(JID), node('community', { id: '1' }, [node('description', { id: 'old' })])],
      [
        iq(
          'set',
          JID,
          node('description', { id: idOfLength(40), prev: 'old' }, [node('body', {}, Buffer.from('New'))]),
        ),
      ],
    ],
  },
  ...Object.fromEntries(
    ['community', 'group'].map((tag): [string, Case] => [
      `accept an invite, answered with a ${tag}`,
      {
        call: () => socket.communityAcceptInvite('code'),
        exchange: [[iq('set', '@g.us', node('invite', { code: 'code' })), node(tag, { jid: JID })]],
        result: JID,
      },
    ]),
  ),
  'require approval for new members': {
    call: () => socket.communityJoinApprovalMode(JID, 'on'),
    exchange: [[iq('set', JID, within('membership_approval_mode', node('community_join', { state: 'on' })))]],
  },
  'fetch all communities, answered with communities': {
    call: () => socket.communityFetchAllParticipating(),
    exchange: [
      [
        participating,
        within('groups', node('group', { id: '7' }, [node('parent')])),
        within('communities', node('community'), node('community', { id: '1' })),
      ],
    ],
    result: { [JID]: bare },
  },
  'fetch all communities, answered with groups': {
    call: () => socket.communityFetchAllParticipating(),
    exchange: [
      [participating, within('groups', node('group', { id: '5' }), node('group', { id: '1' }, [node('parent')]))],
    ],
    result: { [JID]: { ...bare, isCommunity: true } },
  },
}

function answerInTurn(exchange: Case['exchange']): void {
  for (const [, ...reply] of exchange) core.answer.mockReturnValueOnce(within('iq', ...reply))
}

test.each(Object.entries(cases))(
  'sends the request and parses the reply: %s',
  async (_name, { call, exchange, result }) => {
    answerInTurn(exchange)
    expect(await call()).toStrictEqual(result)
    expect(core.sent).toEqual(exchange.map(([request]) => request))

    const change = exchange.findIndex(([{ attrs }]) => attrs.type === 'set')
    if (change < 0) return
    answerInTurn(exchange.slice(0, change))
    await expect(call(), 'a change without a reply').rejects.toMatchObject({ output: { statusCode: 408 } })
  },
)

test.each([
  'UpdateSubject',
  'RequestParticipantsList',
  'RequestParticipantsUpdate',
  'InviteCode',
  'RevokeInvite',
  'RevokeInviteV4',
  'AcceptInviteV4',
  'ToggleEphemeral',
  'SettingUpdate',
  'MemberAddMode',
] as const)('community%s is the same function as its group counterpart', name => {
  expect(socket[`community${name}`]).toBe(socket[`group${name}`])
})

test('without a reply lists are empty, and parsing the metadata throws', async () => {
  expect(await socket.communityFetchAllParticipating()).toEqual({})
  core.answer.mockReturnValueOnce(within('iq', node('group', { id: '1' })))
  expect(await socket.communityFetchLinkedGroups(JID)).toEqual({
    communityJid: JID,
    isCommunity: true,
    linkedGroups: [],
  })
  expect(() => extractCommunityMetadata(undefined)).toThrow('missing <community> node')
})

test('creating a community returns null when its metadata cannot be fetched, and logs no members', async () => {
  const [info, error] = [vi.spyOn(logger, 'info'), vi.spyOn(logger, 'error')]
  const created = node('group', { id: '1' }, [node('participant', { jid: '4917000002@s.whatsapp.net' })])
  core.answer.mockReturnValueOnce(within('iq', created))
  expect(await socket.communityCreate('Club', 'About')).toBeNull()
  expect(error).toHaveBeenCalledWith(expect.anything(), 'Error parsing group metadata:')
  expect(info).toHaveBeenCalledWith(expect.anything(), 'groupNode')
  expect(JSON.stringify([info.mock.calls, error.mock.calls])).not.toContain('4917000002')
})

test('refetches the communities when they are dirty, and cleans the bit only after a reply', async () => {
  const updates = vi.fn()
  core.ev.on('groups.update', updates)
  const mark = (type: string) =>
    Promise.all(core.ws.listeners('CB:ib,,dirty').map(listener => listener(within('ib', node('dirty', { type })))))
  await mark('groups')
  await mark('communities')
  expect(core.sent).toEqual([participating, participating])

  core.answer.mockReturnValue(within('iq', within('communities', node('community', { id: '1' }))))
  await mark('communities')
  expect(core.sent.slice(2)).toMatchObject([
    participating,
    { content: [{ tag: 'clean', attrs: { type: 'communities' } }] },
  ])
  expect(updates.mock.calls).toEqual([[[bare]]])
})
