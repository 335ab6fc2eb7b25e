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
  ['no sender', { tag: 'notification', attrs: {} }, { action: 'invalid_notification' }],
  ['no identity', { tag: 'notification', attrs: { from: peer } }, { action: 'no_identity_node' }],
  ['a linked device', notification('123:3@s.whatsapp.net'), { action: 'skipped_companion_device', device: 3 }],
  ['our own phone', notification('555@s.whatsapp.net'), { action: 'skipped_self_primary' }],
  ['our own phone under its LID', notification('777@lid'), { action: 'skipped_self_primary' }],
  ['an offline notification', notification(peer, { offline: '0' }), { action: 'skipped_offline' }],
])('leaves the session alone: %s', async (_name, node, result) => {
  const context = contextWith()
  expect(await handleIdentityChange(node, context)).toEqual(result)
  expect(context.assertSessions).not.toHaveBeenCalled()
  expect(context.onBeforeSessionRefresh).not.toHaveBeenCalled()
})

test('of two simultaneous notifications, the first refreshes the session and the second is debounced', async () => {
  const context = contextWith()
  const results = [handleIdentityChange(notification(peer, { offline: '' }), context)]
  results.push(handleIdentityChange(notification(peer), context))
  expect(await Promise.all(results)).toEqual([{ action: 'session_refreshed' }, { action: 'debounced' }])
  expect(context.assertSessions).toHaveBeenCalledExactlyOnceWith([peer], true)
  expect(context.onBeforeSessionRefresh).toHaveBeenCalledExactlyOnceWith(peer)
})

test('a notification skipped for lack of a session debounces the next one', async () => {
  const context = contextWith({ validateSession: async () => ({ exists: false, reason: 'no session' }) })
  expect(await handleIdentityChange(notification(peer), context)).toEqual({ action: 'skipped_no_session' })
  expect(await handleIdentityChange(notification(peer), context)).toEqual({ action: 'debounced' })
})

test('a failed session refresh is returned as a result, not thrown', async () => {
  const error = new Error('service said no')
  const context = contextWith({ assertSessions: () => Promise.reject(error) })
  expect(await handleIdentityChange(notification(peer), context)).toEqual({ action: 'session_refresh_failed', error })
})
