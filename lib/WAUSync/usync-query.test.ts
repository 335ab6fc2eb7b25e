import { expect, test } from 'vitest'
import type { BinaryNode } from '../WABinary/types'
import { USyncQuery } from './usync-query'

const node = (tag: string, attrs: BinaryNode['attrs'] = {}, content?: BinaryNode['content']): BinaryNode => ({
  tag,
  attrs,
  content,
})
const reply = (...users: BinaryNode[]) =>
  node('iq', { type: 'result' }, [node('usync', {}, [node('result'), node('list', {}, users)])])
const askAll = () =>
  new USyncQuery()
    .withDeviceProtocol()
    .withContactProtocol()
    .withStatusProtocol()
    .withDisappearingModeProtocol()
    .withUsernameProtocol()
    .withLIDProtocol()
    .withBotProfileProtocol()

test('a reply is parsed into one entry per user, with the value of each protocol', () => {
  const devices = [
    node('device-list', {}, [
      node('device', { id: '0' }),
      node('other', { id: '1' }),
      node('device', { id: '99', 'key-index': '3', is_hosted: 'true' }),
    ]),
    node('key-index-list', { ts: '1700000000', expected_ts: '1700000001' }, Buffer.from('signed')),
  ]
  const profile = node('profile', { persona_id: 'p' }, [
    node('default'),
    node('name', {}, Buffer.from('Bot')),
    node('commands', {}, [
      node('description', {}, 'All'),
      node('command', {}, [node('name', {}, 'ask'), node('description', {}, 'Ask it')]),
    ]),
    node('prompts', {}, [node('prompt', {}, [node('emoji', {}, '👋'), node('text', {}, 'Hi')])]),
  ])

  const parsed = askAll().parseUSyncQueryResult(
    reply(
      node('user', { jid: 'a@s.whatsapp.net' }, [
        node('devices', {}, devices),
        node('contact', { type: 'in' }),
        node('status', { t: '1700000000' }, Buffer.from('Há')),
        node('disappearing_mode', { duration: '604800' }),
        node('username', {}, 'anna'),
        node('lid', { val: '1@lid' }),
        node('bot', {}, [profile]),
        node('unasked', {}, 'x'),
      ]),
      node('user', {}, [node('contact', { type: 'in' })]),
      node('user', { jid: 'b@s.whatsapp.net' }, [
        node('contact', { type: 'out' }),
        node('username', {}, Buffer.from('bytes')),
        node('lid'),
      ]),
      node('user', { jid: 'c@s.whatsapp.net' }),
    ),
  )

  expect(parsed?.sideList).toEqual([])
  expect(parsed?.list).toEqual([
    {
      id: 'a@s.whatsapp.net',
      devices: {
        deviceList: [
          { id: 0, keyIndex: Number.NaN, isHosted: false },
          { id: 99, keyIndex: 3, isHosted: true },
        ],
        keyIndex: { timestamp: 1700000000, expectedTimestamp: 1700000001, signedKeyIndex: Buffer.from('signed') },
      },
      contact: true,
      status: { status: 'Há', setAt: new Date(1700000000000) },
      disappearing_mode: { duration: 604800, setAt: new Date(0) },
      username: 'anna',
      lid: '1@lid',
      bot: {
        isDefault: true,
        name: 'Bot',
        personaId: 'p',
        commandsDescription: 'All',
        commands: [{ name: 'ask', description: 'Ask it' }],
        prompts: ['👋 Hi'],
      },
    },
    { id: 'b@s.whatsapp.net', contact: false },
    { id: 'c@s.whatsapp.net' },
  ])
})

test.each([
  [{ code: '401' }, ''],
  [{ code: '404' }, null],
  [{}, null],
])('a status without text and with %j is %j', (attrs, status) => {
  const parsed = askAll().parseUSyncQueryResult(reply(node('user', { jid: 'a@lid' }, [node('status', attrs, '')])))
  expect(parsed?.list[0]?.status?.status).toBe(status)
})

test('parses any reply but a result as undefined, and throws for an error about one user', () => {
  expect(askAll().parseUSyncQueryResult(undefined)).toBeUndefined()
  expect(askAll().parseUSyncQueryResult(node('iq', { type: 'error' }))).toBeUndefined()
  expect(askAll().parseUSyncQueryResult(node('iq', { type: 'result' }))).toEqual({ list: [], sideList: [] })

  const refused = node('devices', {}, [node('error', { code: '429', text: 'rate-overlimit' })])
  const failing = () => askAll().parseUSyncQueryResult(reply(node('user', { jid: 'a@lid' }, [refused])))
  expect(failing).toThrow(expect.objectContaining({ message: 'rate-overlimit', data: 429 }))
})
