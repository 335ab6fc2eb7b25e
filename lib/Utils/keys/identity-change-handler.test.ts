import { pino } from 'pino'
import { expect, test, vi } from 'vitest'
import { handleIdentityChange, type IdentityChangeContext } from './identity-change-handler'

const peer = '123@s.whatsapp.net'

const contextWith = (changes: Partial<IdentityChangeContext> = {}) => ({
  meId: '555:3@s.whatsapp.net',
  meLid: '777:3@lid',
  validateSession: async () => ({ exists: true }),
  assertSessions: vi.fn(async () => true),
  debounceCache: new Map<string, true>(),
  logger: pino({ level: 'silent' }),
  onBeforeSessionRefresh: vi.fn(),
  ...changes,
})
const notification = (from: string, attrs = {}) => ({
  tag: 'notification',
  attrs: { from, ...attrs },
  content: [{ tag: 'identity', attrs: {} }],
})

test.each([
  [{ tag: 'notification', attrs: {} }, { action: 'invalid_notification' }],
  [{ tag: 'notification', attrs: { from: peer } }, { action: 'no_identity_node' }],
  [notification('123:3@s.whatsapp.net'), { action: 'skipped_companion_device', device: 3 }],
  [notification('555@s.whatsapp.net'), { action: 'skipped_self_primary' }],
  [notification('777@lid'), { action: 'skipped_self_primary' }],
  [notification(peer, { offline: '0' }), { action: 'skipped_offline' }],
])('leaves the session alone: %o gives %o', async (node, result) => {
  const context = contextWith()
  expect(await handleIdentityChange(node, context)).toEqual(result)
  expect(context.assertSessions).not.toHaveBeenCalled()
  expect(context.onBeforeSessionRefresh).not.toHaveBeenCalled()
})

test('two notifications at once refresh the session once, and the next is left alone', async () => {
  const context = contextWith()
  const results = [handleIdentityChange(notification(peer, { offline: '' }), context)]
  results.push(handleIdentityChange(notification(peer), context))
  expect(await Promise.all(results)).toEqual([{ action: 'session_refreshed' }, { action: 'debounced' }])
  expect(context.assertSessions).toHaveBeenCalledExactlyOnceWith([peer], true)
  expect(context.onBeforeSessionRefresh).toHaveBeenCalledExactlyOnceWith(peer)
})

test('a skip for want of a session counts for the next notification too', async () => {
  const context = contextWith({ validateSession: async () => ({ exists: false, reason: 'no session' }) })
  expect(await handleIdentityChange(notification(peer), context)).toEqual({ action: 'skipped_no_session' })
  expect(await handleIdentityChange(notification(peer), context)).toEqual({ action: 'debounced' })
})

test('a failed refresh is a result, not a failure', async () => {
  const error = new Error('service said no')
  const context = contextWith({ assertSessions: () => Promise.reject(error) })
  expect(await handleIdentityChange(notification(peer), context)).toEqual({ action: 'session_refresh_failed', error })
})
