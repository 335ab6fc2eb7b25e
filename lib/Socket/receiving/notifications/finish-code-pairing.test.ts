import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Account, type Service, startService } from '../../../../dev/service'
import { DEFAULT_CONNECTION_CONFIG } from '../../../Defaults/config'
import { initAuthCreds } from '../../../Utils/keys/auth-utils'
import { getBinaryNodeChild } from '../../../WABinary/generic-utils'
import type { BinaryNode } from '../../../WABinary/types'
import { logger, memoryStore } from '../../test-core'
import { makeMessagesRecvSocket } from '../index'

let service: Service
let host: Account
const auth = { creds: initAuthCreds(), keys: memoryStore() }

beforeEach(async () => {
  service = await startService()
  vi.stubEnv('ZODADEZ_ROOT_KEY', service.rootKey)
  host = service.addAccount({ phone: '4917000001' })
  auth.creds = initAuthCreds()
})
afterEach(() => service.stop())

function connect(options = {}) {
  const config = { ...DEFAULT_CONNECTION_CONFIG, waWebSocketUrl: service.url, logger, auth, ...options }
  const socket = makeMessagesRecvSocket(config)
  const reached = (state: 'open' | 'close') =>
    new Promise<Error | undefined>(resolve => {
      socket.ev.on('connection.update', ({ connection, lastDisconnect }) => {
        if (connection === state) resolve(lastDisconnect?.error)
      })
    })
  const qr = new Promise<string>(resolve => socket.ev.on('connection.update', ({ qr }) => qr && resolve(qr)))
  return { socket, qr, closed: reached('close'), opened: reached('open') }
}

const isFinish = (stanza: BinaryNode) =>
  getBinaryNodeChild(stanza, 'link_code_companion_reg')?.attrs.stage === 'companion_finish'

test('links the device when its code is typed on the phone, at the second try too', async () => {
  const { socket, qr, closed } = connect()
  await qr
  let typed: BinaryNode | undefined
  socket.ws.on('CB:notification,type:link_code_companion_reg', node => (typed = node))
  const code = await socket.requestPairingCode(host.phone)
  await expect(host.typeCode('WRONGONE')).rejects.toThrow()
  await host.typeCode(code)
  expect(await closed).toMatchObject({ message: 'Stream Errored (restart required)' })
  expect(auth.creds).toMatchObject({ registered: true, me: { id: `${host.phone}:1@s.whatsapp.net` } })

  const linked = connect()
  await linked.opened
  expect(auth.creds.registered).toBe(true)

  // The code is still in the credentials, and a replay must not restart the pairing
  const { advSecretKey } = auth.creds
  const acked = service.untilReceived('ack', service.received('ack').length + 1)
  service.connection?.send(typed!)
  await acked
  expect(auth.creds.advSecretKey).toBe(advSecretKey)
  await linked.socket.end()
  expect(service.complaints).toEqual([])
})

test('stays unpaired if no code was requested, if no reply comes, and if a QR code with the old ADV secret is scanned', async () => {
  const { socket, qr, closed } = connect({ defaultQueryTimeoutMs: 200 })
  const oldQr = await qr
  const { advSecretKey } = auth.creds
  service.connection?.send({
    tag: 'notification',
    attrs: { id: 'unasked', from: '@s.whatsapp.net', type: 'link_code_companion_reg' },
  })
  await service.untilReceived('ack')
  expect(auth.creds.advSecretKey).toBe(advSecretKey)

  service.silence(isFinish, { lost: true })
  void host.typeCode(await socket.requestPairingCode(host.phone))
  await service.untilReceived('ack', 2)
  expect(auth.creds.registered).toBe(false)
  expect(auth.creds.advSecretKey).not.toBe(advSecretKey)

  void host.scan(oldQr).catch(() => {})
  expect(await closed).toMatchObject({ message: 'Invalid account signature' })
  expect(auth.creds.account).toBeUndefined()
})
