import { expect, test } from 'vitest'
import { getKeyAuthor, trimUndefined } from './generics'

test.each([
  [{ fromMe: true, participant: 'b' }, 'mine'],
  [{ remoteJid: 'a', participant: 'b', participantAlt: 'c' }, 'c'],
  [{ remoteJid: 'a', participant: 'b' }, 'b'],
  [{ remoteJid: 'a', participant: 'b', remoteJidAlt: 'd' }, 'd'],
  [{}, ''],
  [undefined, ''],
])('the author of %j is "%s"', (key, author) => {
  expect(getKeyAuthor(key, 'mine')).toBe(author)
})

test('trimUndefined removes undefined fields in place, and keeps null and 0', () => {
  const record = { a: undefined, b: null, c: 0 }
  expect(trimUndefined(record)).toBe(record)
  expect(Object.keys(record)).toEqual(['b', 'c'])
})
