import { PNG } from 'pngjs'
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import { getBinaryNodeChildBuffer } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { buildUSyncRequest } from '../../WAUSync/request'
import type { USyncQuery } from '../../WAUSync/usync-query'
import { makeSocket } from '../core'
import { node } from '../nodes'
import { logger, type ScriptedCore, scriptedCore } from '../test-core'
import { type ChatsSocket, makeChatsSocket } from './index'

vi.mock('../core')

let core: ScriptedCore
let socket: ChatsSocket

beforeEach(() => {
  core = scriptedCore()
  vi.mocked(makeSocket).mockReturnValue(core as never)
  socket = makeChatsSocket({ ...DEFAULT_CONNECTION_CONFIG, auth: core.authState, logger })
})

const iq = (...content: BinaryNode[]): BinaryNode => ({ tag: 'iq', attrs: { type: 'result' }, content })
const setting = (attrs: BinaryNode['attrs']) => ({ tag: 'category', attrs })

const within = (tag: string, ...content: BinaryNode[]) => node(tag, {}, content)
const request = (type: string, xmlns: string, child: BinaryNode, to = '@s.whatsapp.net') =>
  node('iq', { to, type, xmlns }, [child])
const usync = (...content: BinaryNode[]) =>
  node('usync', { context: 'interactive', mode: 'query', sid: 'tag', last: 'true', index: '0' }, content)
const listOf = (...content: BinaryNode[]) => within('list', node('user', { jid: '2@lid' }, content))
const monday = { day_of_week: 'mon', mode: 'specific_hours', open_time: '540', close_time: '1020' }

test.each<[string, () => Promise<unknown>, BinaryNode, BinaryNode?, unknown?]>([
  [
    "fetch a user's status text",
    () => socket.fetchStatus('2@lid'),
    request('get', 'usync', usync(within('query', node('status')), listOf())),
    within('usync', listOf(node('status', { t: '17' }, Buffer.from('Há festa')))),
    [{ id: '2@lid', status: { status: 'Há festa', setAt: new Date(17_000) } }],
  ],
  [
    "fetch a user's default disappearing-message duration",
    () => socket.fetchDisappearingDuration('2@lid'),
    request('get', 'usync', usync(within('query', node('disappearing_mode')), listOf())),
    within('usync', listOf(node('disappearing_mode', { duration: '86400', t: '17' }))),
    [{ id: '2@lid', disappearing_mode: { duration: 86400, setAt: new Date(17_000) } }],
  ],
  [
    'fetch a business profile',
    () => socket.getBusinessProfile('2@lid'),
    request(
      'get',
      'w:biz',
      node('business_profile', { v: '244' }, [node('profile', { jid: '2@lid' })]),
      's.whatsapp.net',
    ),
    within(
      'business_profile',
      node('profile', { jid: '2@lid' }, [
        node('address', {}, Buffer.from('Rua 1')),
        node('website', {}, Buffer.from('https://a.example')),
        node('website', {}, Buffer.from('https://b.example')),
        node('email', {}, Buffer.from('a@a.example')),
        within('categories', node('category', {}, Buffer.from('Bakery'))),
        node('business_hours', { timezone: 'Europe/Lisbon' }, [node('business_hours_config', monday)]),
      ]),
    ),
    {
      wid: '2@lid',
      address: 'Rua 1',
      description: '',
      website: ['https://a.example'],
      email: 'a@a.example',
      category: 'Bakery',
      business_hours: { timezone: 'Europe/Lisbon', business_config: [monday] },
    },
  ],
  [
    'fetch the list of bots',
    () => socket.getBotListV2(),
    request('get', 'bot', node('bot', { v: '2' })),
    within(
      'bot',
      node('section', { type: 'featured' }, [node('bot', { jid: '1@bot', persona_id: 'P1' })]),
      node('section', { type: 'all' }, [node('bot', { jid: '2@bot', persona_id: 'P2' })]),
    ),
    [{ jid: '2@bot', personaId: 'P2' }],
  ],
  [
    'update our status text',
    () => socket.updateProfileStatus('Há festa'),
    request('set', 'status', node('status', {}, Buffer.from('Há festa'))),
  ],
  [
    'update our default disappearing-message duration',
    () => socket.updateDefaultDisappearingMode(86400),
    request('set', 'disappearing_mode', node('disappearing_mode', { duration: '86400' })),
  ],
  [
    'create a link for a scheduled call',
    () => socket.createCallLink('video', { startTime: 1700000000 }),
    node('call', { id: 'tag', to: '@call' }, [
      node('link_create', { media: 'video' }, [node('event', { start_time: '1700000000' })]),
    ]),
    node('link_create', { token: 'token' }),
    'token',
  ],
])('sends the request and parses the reply: %s', async (_name, call, stanza, reply, result) => {
  const executeUSyncQuery = async (query: USyncQuery) =>
    query.parseUSyncQueryResult(await core.query(buildUSyncRequest(query, 'tag')))
  Object.assign(core, { executeUSyncQuery })
  core.answer.mockReturnValue(reply ? iq(reply) : iq())
  expect(await call()).toEqual(result)
  expect(core.sent).toEqual([stanza])
})

test('privacy settings are cached, and a change without a reply rejects', async () => {
  core.answer.mockReturnValue(iq({ tag: 'privacy', attrs: {}, content: [setting({ name: 'last', value: 'all' })] }))
  expect(await socket.fetchPrivacySettings()).toEqual({ last: 'all' })
  await socket.updateLastSeenPrivacy('none')
  await socket.fetchPrivacySettings()
  expect(core.sent).toHaveLength(2)
  expect(core.sent[1]?.content).toEqual([
    { tag: 'privacy', attrs: {}, content: [setting({ name: 'last', value: 'none' })] },
  ])

  core.answer.mockReturnValue(undefined)
  const silent = { output: { statusCode: 408 } }
  await expect(socket.updateLastSeenPrivacy('none')).rejects.toMatchObject(silent)
  await expect(socket.fetchPrivacySettings(true)).rejects.toMatchObject(silent)
  expect(await socket.fetchPrivacySettings()).toEqual({ last: 'all' })
})

test.each([
  ['200:3@s.whatsapp.net', 'block', { jid: '2000@lid', pn_jid: '200@s.whatsapp.net' }],
  ['200@s.whatsapp.net', 'unblock', { jid: '2000@lid' }],
  ['2000@lid', 'block', { jid: '2000@lid', pn_jid: '200@s.whatsapp.net' }],
  ['3000@lid', 'unblock', { jid: '3000@lid' }],
  ['3000:1@lid', 'block', 'Unable to resolve PN JID for LID: 3000:1@lid'],
  ['300@s.whatsapp.net', 'unblock', 'Unable to resolve LID for PN JID: 300@s.whatsapp.net'],
  ['1@g.us', 'block', 'Invalid jid: 1@g.us'],
] as const)('updateBlockStatus(%s, %s): %j', async (jid, action, outcome) => {
  core.answer.mockReturnValue(iq())
  const update = socket.updateBlockStatus(jid, action)
  if (typeof outcome === 'string') {
    await expect(update).rejects.toMatchObject({ message: outcome, output: { statusCode: 400 } })
    expect(core.sent).toEqual([])
  } else {
    await update
    expect(core.sent[0]?.content).toEqual([{ tag: 'item', attrs: { action, ...outcome } }])
  }
})

test("requests for a contact's picture or presence carry a tctoken, those for our own or a group's do not", async () => {
  const token = Buffer.from('token')
  const row = { token, timestamp: `${Math.floor(Date.now() / 1000)}` }
  const rows = { '2000@lid': row, '1000@lid': row, '1@g.us': row }
  await core.authState.keys.set({ tctoken: rows })
  core.answer.mockReturnValue(iq({ tag: 'picture', attrs: { url: 'https://picture' } }))

  for (const jid of ['200:4@s.whatsapp.net', '1000:7@lid', '100@s.whatsapp.net', '1@g.us']) {
    expect(await socket.profilePictureUrl(jid)).toBe('https://picture')
  }
  await socket.presenceSubscribe('2000@lid')
  await socket.presenceSubscribe('1@g.us')
  const withToken = core.sent.map(({ content }) => (content as BinaryNode[])?.at(-1)?.tag === 'tctoken')
  expect(withToken).toEqual([true, false, false, false, true, false])
})

test('a profile picture is sent as a JPEG, for our own account without a target', async () => {
  core.answer.mockReturnValue(iq())
  const picture = PNG.sync.write(new PNG({ width: 4, height: 4 }))
  await socket.updateProfilePicture('100:2@s.whatsapp.net', picture)
  await socket.updateProfilePicture('1@g.us', picture, { width: 8, height: 8 })
  await socket.removeProfilePicture('1@g.us')
  expect(core.sent.map(({ attrs }) => attrs.target)).toEqual([undefined, '1@g.us', '1@g.us'])
  const image = getBinaryNodeChildBuffer(core.sent[0], 'picture')
  expect(image?.subarray(0, 2)).toEqual(Buffer.of(0xff, 0xd8))
  await expect(socket.removeProfilePicture('')).rejects.toThrow('no-jid')
})

test('server props are applied by code or name, and missing ones keep their values', async () => {
  const props = [
    { tag: 'prop', attrs: { config_code: '10518', config_value: '0' } },
    { tag: 'prop', attrs: { name: 'lid_trusted_token_issue_to_lid', value: '1' } },
  ]
  core.answer.mockImplementation(({ attrs }) =>
    attrs.xmlns === 'abt' ? iq({ tag: 'props', attrs: { hash: 'new' }, content: props }) : iq(),
  )
  core.ev.emit('connection.update', { connection: 'open' })
  await eventually(() => expect(core.authState.creds.lastPropHash).toBe('new'))
  expect(socket.serverProps).toEqual({
    privacyTokenOn1to1: false,
    profilePicPrivacyToken: true,
    lidTrustedTokenIssueToLid: true,
  })
  expect(core.sent).toContainEqual({ tag: 'presence', attrs: { name: 'Host', type: 'available' } })
  expect(core.onUnexpectedError).not.toHaveBeenCalled()
})

test.each([
  ['sent once the name is known', () => {}, 1],
  ['not sent after the socket has ended', () => core.end(), 0],
])('after a pairing by QR code, our presence is %s', async (_, meanwhile, times) => {
  const { me } = core.authState.creds
  core.authState.creds.me = { id: '100:7@s.whatsapp.net' }
  core.ev.emit('connection.update', { connection: 'open' })
  core.ev.emit('creds.update', { accountSyncCounter: 1 })
  await meanwhile()
  for (let update = 0; update < 2; update++) core.ev.emit('creds.update', { me })
  expect(core.sent.filter(({ tag }) => tag === 'presence')).toHaveLength(times)
})

test('an account_sync dirty bit is cleaned when the next one arrives', async () => {
  const dirty = async (timestamp: string) => {
    core.ws.emit('CB:ib,,dirty', {
      tag: 'ib',
      attrs: {},
      content: [{ tag: 'dirty', attrs: { type: 'account_sync', timestamp } }],
    })
    await eventually(() => expect(core.authState.creds.lastAccountSyncTimestamp).toBe(Number(timestamp)))
  }
  await dirty('1700000001')
  expect(core.sent).toEqual([])
  await dirty('1700000002')
  expect(core.sent.map(({ content }) => content)).toEqual([
    [{ tag: 'clean', attrs: { type: 'account_sync', timestamp: '1700000001' } }],
  ])
})

test("a message's push name updates its author's contact, or our own name", async () => {
  const contacts = vi.fn()
  core.ev.on('contacts.update', contacts)
  const say = (fromMe: boolean, pushName: string) =>
    socket.upsertMessage(
      { key: { remoteJid: '1@g.us', participant: '200:3@s.whatsapp.net', fromMe }, pushName },
      'notify',
    )
  await say(false, 'Guest')
  await say(true, 'New name')
  core.ev.flush()
  expect(contacts.mock.calls).toEqual([[[{ id: '200@s.whatsapp.net', notify: 'Guest' }]]])
  expect(core.authState.creds.me).toMatchObject({ id: '100:7@s.whatsapp.net', name: 'New name' })
})
