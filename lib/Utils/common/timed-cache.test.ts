import { expect, test } from 'vitest'
import { makeTimedCache } from './timed-cache'

test('has a size as well as a lifetime, also where the caller names none', () => {
  const cache = makeTimedCache({ seconds: 60 })
  for (let at = 0; at <= 20_000; at++) cache.set(`${at}`, at)
  expect([cache.get('0'), cache.get('1')]).toEqual([undefined, 1])
  cache.flushAll()
})
