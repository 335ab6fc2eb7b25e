import { expect, test, vi } from 'vitest'
import { initAuthCreds } from '../Utils/keys/auth-utils'
import { makeCommunitiesSocket } from './communities'
import { makeWASocket } from './index'
import { memoryStore } from './test-core'

vi.mock('./communities', () => ({ makeCommunitiesSocket: vi.fn() }))

test('an undefined option keeps its default, except for a country code, which stays undefined', () => {
  makeWASocket({
    auth: { creds: initAuthCreds(), keys: memoryStore() },
    logger: undefined,
    defaultQueryTimeoutMs: undefined,
    retryRequestDelayMs: 0,
    countryCode: undefined,
  })
  expect(vi.mocked(makeCommunitiesSocket).mock.lastCall?.[0]).toMatchObject({
    logger: { level: 'info' },
    defaultQueryTimeoutMs: 60_000,
    retryRequestDelayMs: 0,
    countryCode: undefined,
    syncFullHistory: true,
  })
})
