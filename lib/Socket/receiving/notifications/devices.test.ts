import { expect, test, vi } from 'vitest'
import { makeMutex } from '../../../Utils/common/make-mutex'
import { makeTimedCache } from '../../../Utils/common/timed-cache'
import { logger } from '../../test-core'
import type { ReceivingState } from '../state'
import { handleDevicesNotification } from './devices'

test('updates the cached device list of a user, and deletes the sessions of removed devices', async () => {
  const userDevicesCache = makeTimedCache({ seconds: 60 })
  const deleteSession = vi.fn()
  const authState = { creds: { me: { id: '100:7@s.whatsapp.net' } } }
  const inner = { userDevicesCache, devicesMutex: makeMutex(), signalRepository: { deleteSession }, authState }
  userDevicesCache.set('200', [
    { user: '200', device: 0 },
    { user: '200', device: 1 },
  ])

  const steps: [change: string, devices: string[], cached: number[] | undefined][] = [
    ['add', ['200:1@s.whatsapp.net', '200:2@s.whatsapp.net'], [0, 1, 2]],
    ['unheard of', ['200:3@s.whatsapp.net'], [0, 1, 2]],
    ['remove', ['200@s.whatsapp.net', '200:1@s.whatsapp.net', 'nonsense'], [2]],
    ['update', ['200:4@s.whatsapp.net'], undefined],
    ['add', ['200:4@s.whatsapp.net'], undefined],
  ]
  for (const [tag, devices, cached] of steps) {
    const content = devices.map(jid => ({ tag: 'device', attrs: { jid } }))
    const node = { tag: 'notification', attrs: {}, content: [{ tag, attrs: {}, content }] }
    await handleDevicesNotification({ inner, config: { logger } } as unknown as ReceivingState, node)
    const list = await userDevicesCache.get<{ device: number }[]>('200')
    expect([tag, list?.map(({ device }) => device)]).toEqual([tag, cached])
  }
  expect(deleteSession.mock.calls).toEqual([[['200@s.whatsapp.net', '200:1@s.whatsapp.net']]])
})
