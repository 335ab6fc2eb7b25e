import { expect, test } from 'vitest'
import { buildUSyncRequest } from './request'
import { USyncQuery } from './usync-query'
import { USyncUser } from './usync-user'

test('a request names the protocols once and then every user', () => {
  const query = new USyncQuery()
    .withContext('message')
    .withDeviceProtocol()
    .withContactProtocol()
    .withLIDProtocol()
    .withUser(new USyncUser().withId('1@s.whatsapp.net').withPhone('+1'))
    .withUser(new USyncUser().withId('2@s.whatsapp.net').withLid('22@lid').withUsername('two').withUsernameKey('1234'))
    .withUser(new USyncUser().withType('business'))

  expect(buildUSyncRequest(query, '7.8-9')).toEqual({
    tag: 'iq',
    attrs: { to: '@s.whatsapp.net', type: 'get', xmlns: 'usync' },
    content: [
      {
        tag: 'usync',
        attrs: { context: 'message', mode: 'query', sid: '7.8-9', last: 'true', index: '0' },
        content: [
          {
            tag: 'query',
            attrs: {},
            content: [
              { tag: 'devices', attrs: { version: '2' } },
              { tag: 'contact', attrs: {} },
              { tag: 'lid', attrs: {} },
            ],
          },
          {
            tag: 'list',
            attrs: {},
            content: [
              { tag: 'user', attrs: {}, content: [{ tag: 'contact', attrs: {}, content: '+1' }] },
              {
                tag: 'user',
                attrs: { jid: '2@s.whatsapp.net' },
                content: [
                  { tag: 'contact', attrs: { username: 'two', pin: '1234', lid: '22@lid' } },
                  { tag: 'lid', attrs: { jid: '22@lid' } },
                ],
              },
              { tag: 'user', attrs: {}, content: [{ tag: 'contact', attrs: { type: 'business' } }] },
            ],
          },
        ],
      },
    ],
  })
})

test('a query that asks nothing is refused', () => {
  const query = new USyncQuery().withUser(new USyncUser().withId('1@s.whatsapp.net'))
  expect(() => buildUSyncRequest(query, '1')).toThrow('USyncQuery must have at least one protocol')
})
