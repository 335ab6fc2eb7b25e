import { expect, test } from 'vitest'
import { extendLayer } from './layer'

test('an extended layer has the inner members, with live getters, unless it overrides them', () => {
  let me = 'before pairing'
  const inner = {
    get user() {
      return me
    },
    send: () => 'inner',
    query: () => 'inner',
  }
  const outer = extendLayer(extendLayer(inner, { send: () => 'outer' }), { chats: 3 })
  me = 'after pairing'
  expect(outer.user).toBe('after pairing')
  expect([outer.send(), outer.query(), outer.chats, inner.send()]).toEqual(['outer', 'inner', 3, 'inner'])
})
