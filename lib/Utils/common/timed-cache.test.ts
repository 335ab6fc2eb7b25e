import { expect, test } from 'vitest'
import { makeTimedCache } from './timed-cache'

test('a cache without a given size holds 20,000 entries', () => {
  const cache = makeTimedCache({ seconds: 60 })
  for (let at = 0; at <= 20_000; at++) cache.set(`${at}`, at)
  expect([cache.get('0'), cache.get('1')]).toEqual([undefined, 1])
  cache.flushAll()
})
