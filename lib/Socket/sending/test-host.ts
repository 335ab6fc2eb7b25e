import { vi } from 'vitest'
import type { Account, Service } from '../../../dev/service'
import type { AuthState } from '../../Types/auth'
import type { SocketOptions } from '../../Types/config'
import { initAuthCreds } from '../../Utils/keys/auth-utils'
import { makeWASocket, type WASocket } from '../index'
import { logger, memoryStore } from '../test-core'

export const newAuth = (): AuthState => ({ creds: initAuthCreds(), keys: memoryStore() })

/** Pairs the engine with the host's phone. Returns a function that opens a logged-in socket on each call. */
export async function linkHost(service: Service, host: Account, auth = newAuth()) {
  vi.stubEnv('ZODADEZ_ROOT_KEY', service.rootKey)
  const start = (options?: Partial<SocketOptions>) =>
    makeWASocket({ waWebSocketUrl: service.url, logger, auth, ...options })

  const unlinked = start()
  await unlinked.waitForConnectionUpdate(async ({ qr }) => {
    if (qr) await host.scan(qr)
    return !!qr
  })
  await unlinked.waitForConnectionUpdate(async () => false).catch(() => {})
  // Without this, events wait for the first history
  auth.creds.accountSyncCounter = 1

  return async (options?: Partial<SocketOptions>): Promise<WASocket> => {
    const socket = start(options)
    await socket.waitForConnectionUpdate(async ({ connection }) => connection === 'open')
    return socket
  }
}
