import { expect, test } from 'vitest'
import { extendLayer } from './layer'

test('an outer layer shares the inner members, reads state anew and may replace a member', () => {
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
