/*
 * Calls the handler of encrypt notifications directly, with a scripted core and mocked key and
 * session functions, and checks both of its branches: the server's pre-key count and a contact's
 * identity change.
 */
import { expect, test, vi } from 'vitest'
import { logger, scriptedCore } from '../../test-core'
import type { ReceivingState } from '../state'
import { handleEncryptNotification } from './keys'

test('uploads pre-keys when fewer than five are left, and renews the session after an identity change', async () => {
  const core = scriptedCore()
  const [uploadPreKeys, assertSessions] = [vi.fn(), vi.fn()]
  // A session must appear to exist for the guest, as the test is about renewing one.
  Object.assign(core.signalRepository, { validateSession: async () => ({ exists: true }) })
  const inner = Object.assign(core, { uploadPreKeys, assertSessions })
  const receiving = { inner, config: { logger }, identityAssertDebounce: new Map() } as unknown as ReceivingState
  const notify = (from: string, tag: string, attrs = {}) =>
    handleEncryptNotification(receiving, { tag: 'notification', attrs: { from }, content: [{ tag, attrs }] })

  // Five is the boundary: it is still enough, and four is the first count to cause an upload.
  await notify('@s.whatsapp.net', 'count', { value: '5' })
  expect(uploadPreKeys).not.toHaveBeenCalled()
  await notify('@s.whatsapp.net', 'count', { value: '4' })
  expect(uploadPreKeys).toHaveBeenCalledOnce()

  // Both rounds share one debounce map, so the second identity change for the same contact doesn't
  // assert the session again.
  for (let times = 0; times < 2; times++) await notify('200@s.whatsapp.net', 'identity')
  expect(assertSessions.mock.calls).toEqual([[['200@s.whatsapp.net'], true]])
})
