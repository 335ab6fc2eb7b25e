/*
 * Exercises the retry manager's caches, counters and delayed requests on a fake clock that moves
 * only when a test advances it. Each test starts with a new manager that has a limit of five
 * retries. Afterwards the manager is cleared, and a timer that is still pending fails the test.
 */
import { pino } from 'pino'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TimeMs } from '../../Defaults/constants'
import { MessageRetryManager, RetryReason } from './message-retry-manager'

/** The LRU caches read the clock only at intervals. */
const CACHE_PRECISION_MS = 10

let manager: MessageRetryManager
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  // The caches take their time from `performance.now`, which `toFake` leaves out. This must follow
  // `useFakeTimers`, or `Date.now` would still be the real clock here.
  vi.spyOn(performance, 'now').mockImplementation(Date.now)
  manager = new MessageRetryManager(pino({ level: 'silent' }), 5)
})
afterEach(() => {
  manager.clear()
  // Lets the cache's own short clock timer run out, so that the count below shows only timers that
  // `clear()` left behind.
  vi.advanceTimersByTime(CACHE_PRECISION_MS)
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const text = { conversation: 'hi' }

test('remembers a recent message for five minutes, however often it is read', () => {
  manager.addRecentMessage('a@lid', 'ID', text)
  vi.advanceTimersByTime(5 * TimeMs.Minute)
  expect(manager.getRecentMessage('a@lid', 'ID')?.message).toBe(text)
  expect(manager.getRecentMessage('stranger@lid', 'ID')).toBeUndefined()
  // The read at exactly five minutes succeeded but did not renew the entry, so it is gone 10 ms
  // later.
  vi.advanceTimersByTime(CACHE_PRECISION_MS)
  expect(manager.getRecentMessage('a@lid', 'ID')).toBeUndefined()
  expect(manager.messageKeyIndex.size).toBe(0)
  expect(manager.keyToString({ to: 'a:1@c.us', id: 'ID' })).toBe('a:1@c.us\0ID')
})

test('holds 512 messages, those used last, and finds them by id alone', () => {
  for (let i = 0; i < 512; i++) manager.addRecentMessage('a@lid', `${i}`, text)
  // This read makes '1' the entry unused for longest, so the 513th message pushes out '1' and not
  // '0'.
  manager.getRecentMessage('a@lid', '0')
  manager.addRecentMessage('a@lid', '512', text)
  expect(manager.getRecentMessage('a@lid', '1')).toBeUndefined()
  expect(manager.messageKeyIndex.has('1')).toBe(false)

  manager.addRecentMessage('a@lid', '0', { conversation: 'again' })
  manager.markRetrySuccess('0')
  expect(manager.getRecentMessage('a@lid', '0')).toBeUndefined()
})

test('recreates a session at most hourly, but at once if it is missing or on a MAC error', () => {
  const decide = (hasSession: boolean, code?: RetryReason) =>
    manager.shouldRecreateSession('a@lid', hasSession, code).recreate
  expect(decide(true)).toBe(true)
  vi.advanceTimersByTime(TimeMs.Hour / 2)
  expect(decide(true)).toBe(false)
  expect(decide(true, RetryReason.SignalErrorNoSession)).toBe(false)
  expect(decide(true, RetryReason.SignalErrorBadMac)).toBe(true)
  // This recreation at 30 minutes restarts the hour. At 90 minutes exactly one hour has passed,
  // which is still too soon; one millisecond more is enough.
  expect(decide(false)).toBe(true)
  vi.advanceTimersByTime(TimeMs.Hour)
  expect(decide(true)).toBe(false)
  vi.advanceTimersByTime(1)
  expect(decide(true)).toBe(true)
})

test.each([
  [undefined, undefined],
  ['', undefined],
  ['abc', undefined],
  ['4x', 4],
  ['13', 13],
  ['14', 0],
  ['-1', 0],
])('reads the error code %j as %j', (code, expected) => expect(manager.parseRetryErrorCode(code)).toBe(expected))

test('counts retries up to the limit, and from 0 after a final failure or 15 idle minutes', () => {
  for (let i = 0; i < 4; i++) manager.incrementRetryCount('ID')
  expect(manager.hasExceededMaxRetries('ID')).toBe(false)
  // The counter outlives 14 idle minutes, so the fifth retry returns 5, and reaching the limit
  // already counts as exceeding it.
  vi.advanceTimersByTime(14 * TimeMs.Minute)
  expect(manager.incrementRetryCount('ID')).toBe(5)
  expect(manager.hasExceededMaxRetries('ID')).toBe(true)
  manager.markRetryFailed('ID')
  expect(manager.incrementRetryCount('ID')).toBe(1)
  vi.advanceTimersByTime(15 * TimeMs.Minute + CACHE_PRECISION_MS)
  expect(manager.getRetryCount('ID')).toBe(0)
})

test('a newer resend request for a message replaces the pending one, and clear() cancels it', () => {
  const asked: string[] = []
  manager.schedulePhoneRequest('ID', () => asked.push('first'))
  vi.advanceTimersByTime(2000)
  manager.schedulePhoneRequest('ID', () => asked.push('second'))
  // The first request was due at 3000 ms and the second is due at 5000 ms. At 4999 ms neither has
  // run, so the first was cancelled.
  vi.advanceTimersByTime(2999)
  expect(asked).toEqual([])
  vi.advanceTimersByTime(1)
  manager.schedulePhoneRequest('ID', () => asked.push('third'))
  manager.clear()
  vi.advanceTimersByTime(3000)
  expect(asked).toEqual(['second'])
})

test('tells by its base key whether a session has changed', () => {
  const key = Buffer.from([1, 2])
  expect(manager.hasSameBaseKey('a.0', 'ID', key)).toBe(false)
  manager.saveBaseKey('a.0', 'ID', key)
  expect(manager.hasSameBaseKey('a.0', 'ID', new Uint8Array([1, 2]))).toBe(true)
  expect(manager.hasSameBaseKey('a.0', 'ID', Buffer.from([1]))).toBe(false)
})

test('forgets the oldest counters and recreations when there are too many', () => {
  // Counts from 0 to 5000 inclusive, which makes 5001 distinct entries, one more than are kept.
  for (let at = 0; at <= 5000; at++) {
    manager.incrementRetryCount(`${at}`)
    manager.shouldRecreateSession(`${at}@lid`, false)
  }
  expect([manager.retryCounters.size, manager.sessionRecreateHistory.size]).toEqual([5000, 5000])
})
