import { expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { type Service, startService } from '../../../dev/service'
import { proto } from '../../../ZIZidur'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import { makeSignalRepository } from '../../Signal'
import type { WAMessage } from '../../Types/message'
import { initAuthCreds } from '../../Utils/keys/auth-utils'
import { linkHost, newAuth } from '../sending/test-host'
import { logger, memoryStore } from '../test-core'
import { makeMessagesRecvSocket } from './index'

test('a new device gets keys and history from the phone, and from nobody else', async () => {
  const service = await startService()
  vi.stubEnv('ZODADEZ_ROOT_KEY', service.rootKey)
  vi.stubEnv('ZODADEZ_MEDIA_HOST', service.media.hosts[0]!.hostname)
  const host = service.addAccount({ phone: '4917000001' })
  const guest = service.addAccount({ phone: '4917000002' })
  const auth = { creds: initAuthCreds(), keys: memoryStore() }
  const options = { ...DEFAULT_CONNECTION_CONFIG, waWebSocketUrl: service.url, logger, auth, makeSignalRepository }

  const unlinked = makeMessagesRecvSocket(options)
  await unlinked.waitForConnectionUpdate(async ({ qr }) => {
    if (qr) await host.scan(qr)
    return !!qr
  })
  await expect(unlinked.waitForConnectionUpdate(async () => false)).rejects.toThrow('restart required')

  const socket = makeMessagesRecvSocket(options)
  const messages: WAMessage[] = []
  socket.ev.on('messaging-history.set', history => messages.push(...history.messages))
  await socket.waitForConnectionUpdate(async ({ connection }) => connection === 'open')

  const { INITIAL_BOOTSTRAP, RECENT } = proto.HistorySync.HistorySyncType
  const chunk = (syncType: proto.HistorySync.HistorySyncType, conversation: string) => {
    const message = { key: { remoteJid: guest.pn, id: conversation }, message: { conversation } }
    return { syncType, conversations: [{ id: guest.pn, messages: [{ message }] }] }
  }
  const key = { keyId: { keyId: Buffer.from('new') }, keyData: { keyData: Buffer.alloc(32, 1) } }
  const toldByPhone = [
    { type: proto.Message.ProtocolMessage.Type.APP_STATE_SYNC_KEY_SHARE, appStateSyncKeyShare: { keys: [key] } },
    service.packHistory(chunk(INITIAL_BOOTSTRAP, 'newest')),
    service.packHistory(chunk(RECENT, 'older'), { asFile: true }),
  ]
  await guest.write(host, { protocolMessage: service.packHistory(chunk(RECENT, 'forged')) })
  for (const protocolMessage of toldByPhone) await host.write(host, { protocolMessage }, { category: 'peer' })

  await eventually(() => expect(messages.map(({ key }) => key.id)).toEqual(['newest', 'older']))
  expect(auth.creds.myAppStateKeyId).toBe('bmV3')
  expect(await auth.keys.get('app-state-sync-key', ['bmV3'])).toMatchObject({ bmV3: key.keyData })
  expect(auth.creds.processedHistoryMessages).toHaveLength(2)

  await socket.end()
  expect(service.complaints).toEqual([])
  await service.stop()
})

/** Links a host, and has the phone announce a history file that lies on this media host. */
async function linkWithHistory() {
  const service = await startService()
  const mediaHost = service.media.hosts[0]!
  vi.stubEnv('ZODADEZ_MEDIA_HOST', mediaHost.hostname)
  const host = service.addAccount({ phone: '4917000001' })
  const auth = newAuth()
  const connect = await linkHost(service, host, auth)
  const history = { syncType: proto.HistorySync.HistorySyncType.RECENT }
  const protocolMessage = service.packHistory(history, { asFile: true })
  const announce = () => host.write(host, { protocolMessage }, { category: 'peer' })
  const isAskedFor = (times: number) => eventually(() => expect(mediaHost.requests).toHaveLength(times))
  return { service, mediaHost, host, auth, connect, announce, isAskedFor }
}

test.each([
  ['fails to download is tried at three logins', false, 3],
  ['no longer exists is tried once', true, 1],
])('a history file that %s, then counts as processed', async (_, isGone, tries) => {
  const { service, mediaHost, auth, connect, announce, isAskedFor } = await linkWithHistory()
  if (isGone) service.files.clear()
  else mediaHost.fault = 'error'

  let socket = await connect()
  const id = await announce()
  for (let login = 1; login <= 4; login++) {
    await isAskedFor(Math.min(login, tries))
    const isOver = { key: expect.objectContaining({ id }), messageTimestamp: expect.any(Number) }
    if (login >= tries) await eventually(() => expect(auth.creds.processedHistoryMessages).toEqual([isOver]))
    await socket.end()
    socket = await connect()
  }
  expect(mediaHost.requests).toHaveLength(tries)
  await socket.end()
  expect(service.complaints).toEqual([])
  await service.stop()
})

test('a stalled history download starts once per login, and its retry delays no message', async () => {
  const { service, mediaHost, host, auth, connect, announce, isAskedFor } = await linkWithHistory()
  const guest = service.addAccount({ phone: '4917000002' })
  mediaHost.fault = 'stall'
  await announce()
  const first = await connect()
  await isAskedFor(1)
  // The end of a long offline queue comes while the file is still on its way
  first.ev.emit('connection.update', { receivedPendingNotifications: true })
  expect(auth.creds.processedHistoryMessages).toMatchObject([{ unfinished: { tries: 1 } }])
  await first.end()

  const second = await connect()
  await isAskedFor(2)
  const texts: unknown[] = []
  second.ev.on('messages.upsert', ({ messages }) => texts.push(...messages.map(({ message }) => message?.conversation)))
  await guest.write(host, { conversation: 'Yes' })
  await eventually(() => expect(texts).toContain('Yes'))
  await second.end()
  expect(mediaHost.requests).toHaveLength(2)
  await service.stop()
})

test.each([
  ['is refused', (service: Service, lookUp: string) => service.refuse(lookUp, 500, { times: 1 })],
  ['is cut off', (service: Service, lookUp: string) => service.cut(lookUp)],
])('messages carry the tctoken from the history, though the LID look-up %s', async (_, fail) => {
  const service = await startService()
  const host = service.addAccount({ phone: '4917000001' })
  const guest = service.addAccount({ phone: '4917000002' })
  guest.requiresToken = true
  const auth = newAuth()
  const connect = await linkHost(service, host, auth)
  const first = await connect()
  fail(service, 'usync/usync')
  const chat = { id: guest.pn, tcToken: guest.token, tcTokenTimestamp: Math.floor(Date.now() / 1000) }
  const history = { syncType: proto.HistorySync.HistorySyncType.RECENT, conversations: [chat] }
  await host.write(host, { protocolMessage: service.packHistory(history) }, { category: 'peer' })
  await eventually(async () => expect(await auth.keys.get('tctoken', [guest.pn])).toHaveProperty([guest.pn, 'token']))
  await first.end()

  const socket = await connect()
  await socket.sendMessage(guest.pn, { text: 'Come!' })
  expect(await guest.untilRead(1)).toHaveLength(1)
  await socket.end()
  expect(service.complaints).toEqual([])
  await service.stop()
})
