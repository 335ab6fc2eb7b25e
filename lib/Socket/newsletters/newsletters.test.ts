import { beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import type { BinaryNode } from '../../WABinary/types'
import { makeSocket } from '../core'
import { node } from '../nodes'
import { logger, type ScriptedCore, scriptedCore } from '../test-core'
import { makeNewsletterSocket, type NewsletterSocket } from './index'
import { parseNewsletterMetadata } from './metadata'

vi.mock('../core')
vi.mock('../../Utils/media/thumbnails', () => ({
  generateProfilePicture: async (content: Buffer) => ({ img: Buffer.concat([Buffer.from([0xff, 0xd8]), content]) }),
}))

let core: ScriptedCore
let socket: NewsletterSocket

beforeEach(() => {
  core = scriptedCore()
  vi.mocked(makeSocket).mockReturnValue(core as never)
  socket = makeNewsletterSocket({ ...DEFAULT_CONNECTION_CONFIG, auth: core.authState, logger })
})

const JID = '1@newsletter'
const ID = `"newsletter_id":"${JID}"`
const UPDATE = ['24250201037901610', 'xwa2_newsletter_update'] as const
const timedOut = { output: { statusCode: 408 } }
const gatewayReply = (data: object) => node('iq', {}, [node('result', {}, Buffer.from(JSON.stringify({ data })))])

interface GatewayCase {
  call: () => Promise<unknown>
  query: readonly [id: string, path: string]
  variables: string
  /** Without these two, the call must return the raw GraphQL result. */
  answer?: unknown
  result?: unknown
  onlyReads?: true
}

const gatewayCases: Record<string, GatewayCase> = {
  'create a newsletter': {
    call: () => socket.newsletterCreate('News', 'Daily'),
    query: ['8823471724422422', 'xwa2_newsletter_create'],
    variables: '"input":{"name":"News","description":"Daily"}',
    answer: {
      id: JID,
      thread_metadata: {
        name: { text: 'News' },
        creation_time: '17',
        description: { text: 'Daily' },
        invite: 'code',
        subscribers_count: '0',
        verification: 'UNVERIFIED',
        picture: { id: '5', direct_path: '/p' },
      },
      viewer_metadata: { mute: 'OFF' },
    },
    result: {
      id: JID,
      name: 'News',
      creation_time: 17,
      description: 'Daily',
      invite: 'code',
      subscribers: 0,
      verification: 'UNVERIFIED',
      picture: { id: '5', directPath: '/p' },
      mute_state: 'OFF',
    },
  },
  'create a newsletter with a name only': {
    call: () => socket.newsletterCreate('News'),
    query: ['8823471724422422', 'xwa2_newsletter_create'],
    variables: '"input":{"name":"News","description":null}',
    answer: { id: JID, thread_metadata: { description: null, picture: null, creation_time: 'soon' } },
    result: { id: JID },
  },
  'update several fields': {
    call: () => socket.newsletterUpdate(JID, { description: 'D', name: 'N', settings: { reactions: 'none' } }),
    query: UPDATE,
    variables: `${ID},"updates":{"description":"D","name":"N","settings":null}`,
  },
  'update the name': {
    call: () => socket.newsletterUpdateName(JID, 'N'),
    query: UPDATE,
    variables: `${ID},"updates":{"name":"N","settings":null}`,
  },
  'update the description': {
    call: () => socket.newsletterUpdateDescription(JID, 'D'),
    query: UPDATE,
    variables: `${ID},"updates":{"description":"D","settings":null}`,
  },
  'update the picture': {
    call: () => socket.newsletterUpdatePicture(JID, Buffer.from([1, 2])),
    query: UPDATE,
    variables: `${ID},"updates":{"picture":"/9gBAg==","settings":null}`,
  },
  'remove the picture': {
    call: () => socket.newsletterRemovePicture(JID),
    query: UPDATE,
    variables: `${ID},"updates":{"picture":"","settings":null}`,
  },
  'fetch the subscribers': {
    call: () => socket.newsletterSubscribers(JID),
    query: ['9783111038412085', 'xwa2_newsletter_subscribers'],
    variables: ID,
    onlyReads: true,
  },
  'fetch the metadata': {
    call: () => socket.newsletterMetadata('jid', JID),
    query: ['6563316087068696', 'xwa2_newsletter'],
    variables: `"fetch_creation_time":true,"fetch_full_image":true,"fetch_viewer_metadata":true,"input":{"key":"${JID}","type":"JID"}`,
    answer: { result: { id: JID } },
    result: { id: JID },
    onlyReads: true,
  },
  'follow a newsletter': {
    call: () => socket.newsletterFollow(JID),
    query: ['24404358912487870', 'xwa2_newsletter_join_v2'],
    variables: ID,
  },
  'unfollow a newsletter': {
    call: () => socket.newsletterUnfollow(JID),
    query: ['9767147403369991', 'xwa2_newsletter_leave_v2'],
    variables: ID,
  },
  'mute a newsletter': {
    call: () => socket.newsletterMute(JID),
    query: ['29766401636284406', 'xwa2_newsletter_mute_v2'],
    variables: ID,
  },
  'unmute a newsletter': {
    call: () => socket.newsletterUnmute(JID),
    query: ['9864994326891137', 'xwa2_newsletter_unmute_v2'],
    variables: ID,
  },
  'fetch the number of admins': {
    call: () => socket.newsletterAdminCount(JID),
    query: ['7130823597031706', 'xwa2_newsletter_admin'],
    variables: ID,
    answer: { admin_count: 3 },
    result: 3,
    onlyReads: true,
  },
  'change the owner': {
    call: () => socket.newsletterChangeOwner(JID, '2@lid'),
    query: ['7341777602580933', 'xwa2_newsletter_change_owner'],
    variables: `${ID},"user_id":"2@lid"`,
    answer: {},
  },
  'demote an admin': {
    call: () => socket.newsletterDemote(JID, '2@lid'),
    query: ['6551828931592903', 'xwa2_newsletter_demote'],
    variables: `${ID},"user_id":"2@lid"`,
    answer: {},
  },
  'delete a newsletter': {
    call: () => socket.newsletterDelete(JID),
    query: ['30062808666639665', 'xwa2_newsletter_delete_v2'],
    variables: ID,
    answer: {},
  },
}

test.each(Object.entries(gatewayCases))(
  'sends the request and parses the reply: %s',
  async (_name, { call, query, variables, answer, result, onlyReads }) => {
    const [query_id, path] = query
    await expect(call()).rejects.toMatchObject(onlyReads ? { output: { statusCode: 400 } } : timedOut)

    const unread = { state: 'ACTIVE' }
    core.answer.mockReturnValue(gatewayReply({ [path]: answer ?? unread }))
    expect(await call()).toStrictEqual(answer ? result : unread)
    expect(core.sent[1]).toEqual(
      node('iq', { id: 'tag', type: 'get', to: '@s.whatsapp.net', xmlns: 'w:mex' }, [
        node('query', { query_id }, Buffer.from(`{"variables":{${variables}}}`)),
      ]),
    )
  },
)

test('a null result gives no admin count, and makes creating a newsletter reject', async () => {
  core.answer.mockReturnValue(gatewayReply({ xwa2_newsletter_admin: null, xwa2_newsletter_create: null }))
  expect(await socket.newsletterAdminCount(JID)).toBeUndefined()
  await expect(socket.newsletterCreate('News')).rejects.toThrow('Failed to newsletter create')
})

test.each([
  [
    'an object with an id of its own is returned whole, not its "result"',
    { id: JID, result: { id: 'other' } },
    { id: JID, result: { id: 'other' } },
  ],
  ['an object without a valid id gives null', { id: 1, result: {} }, null],
  ['a string gives null', JID, null],
  ['null gives null', null, null],
])('parses newsletter metadata: %s', (_name, answer, metadata) => {
  expect(parseNewsletterMetadata(answer)).toEqual(metadata)
})

const reaction = (attrs: BinaryNode['attrs'], child: BinaryNode['attrs']) =>
  node('message', { to: JID, type: 'reaction', server_id: '9', id: 'tag', ...attrs }, [node('reaction', child)])
const request = (type: string, child: BinaryNode) =>
  node('iq', { id: 'tag', type, xmlns: 'newsletter', to: JID }, [child])
const reply = node('iq', {}, [node('live_updates', { duration: '300' })])

test.each<[string, () => Promise<unknown>, BinaryNode, unknown]>([
  ['react to a message', () => socket.newsletterReactMessage(JID, '9', '🎉'), reaction({}, { code: '🎉' }), undefined],
  ['remove a reaction', () => socket.newsletterReactMessage(JID, '9', ''), reaction({ edit: '7' }, {}), undefined],
  [
    'fetch messages since a time',
    () => socket.newsletterFetchMessages(JID, 5, 0, 0),
    request('get', node('message_updates', { count: '5', since: '0' })),
    reply,
  ],
  [
    'fetch messages after another one',
    () => socket.newsletterFetchMessages(JID, 5, undefined, 9),
    request('get', node('message_updates', { count: '5', after: '9' })),
    reply,
  ],
  [
    'subscribe to live updates',
    () => socket.subscribeNewsletterUpdates(JID),
    request('set', node('live_updates', {}, [])),
    { duration: '300' },
  ],
])('sends the request and parses the reply: %s', async (_name, call, stanza, result) => {
  core.answer.mockReturnValue(reply)
  expect(await call()).toEqual(result)
  expect(core.sent).toEqual([stanza])
})

test('without a reply, reacting and subscribing reject, and fetching messages returns undefined', async () => {
  await expect(socket.newsletterReactMessage(JID, '9', '🎉')).rejects.toMatchObject(timedOut)
  await expect(socket.subscribeNewsletterUpdates(JID)).rejects.toMatchObject(timedOut)
  expect(await socket.newsletterFetchMessages(JID, 5)).toBeUndefined()

  core.answer.mockReturnValue(node('iq'))
  expect(await socket.subscribeNewsletterUpdates(JID)).toBeNull()
})
