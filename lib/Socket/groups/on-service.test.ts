import { expect, test, vi } from 'vitest'
import { startService } from '../../../dev/service'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import { initAuthCreds } from '../../Utils/keys/auth-utils'
import { logger, memoryStore } from '../test-core'
import { makeGroupsSocket } from './index'

test('a linked device fetches its settings, then creates, changes and leaves a group', async () => {
  const service = await startService()
  vi.stubEnv('ZODADEZ_ROOT_KEY', service.rootKey)
  const host = service.addAccount({ phone: '4917000001', name: 'Host' })
  const guest = service.addAccount({ phone: '4917000002' })
  const auth = { creds: initAuthCreds(), keys: memoryStore() }
  const problems = vi.spyOn(logger, 'error')
  const connect = () => makeGroupsSocket({ ...DEFAULT_CONNECTION_CONFIG, waWebSocketUrl: service.url, logger, auth })

  const unlinked = connect()
  await unlinked.waitForConnectionUpdate(async ({ qr }) => {
    if (qr) await host.scan(qr)
    return !!qr
  })
  await expect(unlinked.waitForConnectionUpdate(async () => false)).rejects.toThrow('restart required')

  problems.mockClear()
  const socket = connect()
  await socket.waitForConnectionUpdate(async ({ connection }) => connection === 'open')
  expect(await socket.fetchPrivacySettings()).toMatchObject({ readreceipts: 'all' })
  await service.untilReceived('presence')

  const { id } = await socket.groupCreate('Party', [])
  expect(await socket.groupParticipantsUpdate(id, [guest.pn, '49@s.whatsapp.net'], 'add')).toMatchObject([
    { status: '200', jid: guest.pn },
    { status: '404', jid: '49@s.whatsapp.net' },
  ])
  await socket.groupUpdateSubject(id, 'Há festa')
  expect(await socket.groupFetchAllParticipating()).toMatchObject({
    [id]: { subject: 'Há festa', participants: [{ phoneNumber: host.pn }, { phoneNumber: guest.pn }] },
  })
  await socket.groupLeave(id)
  await expect(socket.groupMetadata(id)).rejects.toMatchObject({ data: 403 })

  expect(problems).not.toHaveBeenCalled()
  expect(auth.creds.lastPropHash).toBe('loopback')
  await socket.end()
  expect(service.complaints).toEqual([])
  await service.stop()
})
