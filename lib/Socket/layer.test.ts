import { expect, test } from 'vitest'
import { extendLayer } from './layer'

test('an extended layer keeps the inner members that it does not override, and its getters return current values', () => {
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
