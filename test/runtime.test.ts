/*
 * Tests the runtime as a separate process, with a new service and a new folder for each test.
 * Commands go in and events come out through the process handle, while the JSON files under
 * wa-auth show what has been saved. Several tests kill the process and start another over the same
 * folder, to see what outlives it. They assign it to the shared variable, so the cleanup ends the
 * latest one.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { eventually } from '../dev/eventually'
import { type RuntimeProcess, startRuntimeProcess } from '../dev/runtime-process'
import { type Service, startService } from '../dev/service'
import { proto } from '../ZIZidur'

let service: Service
let place: string
let runtime: RuntimeProcess
beforeEach(async () => {
  service = await startService()
  place = mkdtempSync(join(tmpdir(), 'phone-'))
  runtime = startRuntimeProcess(place, service.environment)
  await runtime.event('boot')
})
afterEach(async () => {
  // The process goes first, so that it is not writing to the folder while that is removed.
  await runtime.kill()
  await service.stop()
  rmSync(place, { recursive: true, force: true })
})

it('pairs, comes back after a crash and an update, logs out for good, and pairs anew', async () => {
  const anna = service.addAccount({ phone: '972501234567' })
  expect(await runtime.pair(anna)).toEqual({ phoneNumber: anna.phone })

  await runtime.kill()
  // The login lies beside this folder, in wa-auth, and stays. The next process therefore gets
  // ready without a start command or a new pairing.
  rmSync(join(place, 'app'), { recursive: true })
  runtime = startRuntimeProcess(place, service.environment)
  expect(await runtime.event('ready')).toEqual({ phoneNumber: anna.phone })

  // The wait is set up before the command is given, so the answer cannot slip by in between.
  const stopped = runtime.event('stop-result')
  runtime.command('stop', { logout: true })
  expect(await stopped).toEqual({ ok: true })
  expect(readdirSync(join(place, 'wa-auth'))).toEqual([])
  // Device 0 is the phone itself, so the linked device is gone from the account as well as from
  // the disk.
  expect([...anna.devices.keys()]).toEqual([0])

  const levi = service.addAccount({ phone: '972507654321' })
  expect(await runtime.pair(levi)).toEqual({ phoneNumber: levi.phone })
  expect(service.complaints).toEqual([])
})

it('pairs when its code is typed on the phone', async () => {
  const anna = service.addAccount({ phone: '972501234567' })
  const shown = runtime.event('connection-update', 'pairing-code')
  const ready = runtime.event('ready')
  // The spaces, dashes and plus sign must be dropped: the account that gets ready is 972501234567.
  runtime.command('start', { phoneNumber: '+972 50-123-4567' })
  await anna.typeCode((await shown).pairingCode as string)
  expect(await ready).toEqual({ phoneNumber: anna.phone })
  expect(service.complaints).toEqual([])
})

const SYNC = 'w:sync:app:state/sync'
/**
 * Reads the file anew at each call. It throws while the file does not exist, which counts as one
 * more failed try inside eventually.
 */
const stored = (name: string) => JSON.parse(readFileSync(join(place, 'wa-auth', `${name}.json`), 'utf8'))
/**
 * The counter is 0 while the initial sync is under way and 1 once it is done.
 */
const untilOnline = () => eventually(() => expect(stored('creds').accountSyncCounter).toBe(1))

/** Pairs with a phone that has one contact, and has it send its app-state key and its initial history. */
async function beginInitialSync() {
  const anna = service.addAccount({ phone: '972501234567' })
  const dan = service.addAccount({ phone: '972500000001' })
  const contactAction = { fullName: 'Dan', lidJid: dan.lid }
  // Both changes are made before pairing, so they are already in the account's state when the
  // runtime first asks for it. Each collection gets one change.
  anna.appState.change('critical_unblock_low', [{ index: ['contact', dan.pn], value: { contactAction } }])
  anna.appState.change('critical_block', [{ index: ['setting_pushName'], value: { pushNameSetting: { name: 'Ann' } } }])
  await runtime.pair(anna)
  await anna.appState.shareKeys()
  const protocolMessage = service.packHistory({ syncType: proto.HistorySync.HistorySyncType.INITIAL_BOOTSTRAP })
  // The account writes to itself, as a phone does when it passes data to its own linked devices.
  await anna.write(anna, { protocolMessage }, { category: 'peer' })
  return { anna, dan }
}

it('invites while its initial sync waits for the snapshots', async () => {
  let sendSnapshots = () => {}
  // The promise's function runs at once, so sendSnapshots is the real resolver from here on. Until
  // it is called, the media host holds its answers back.
  service.media.hosts[0]!.slowUntil = new Promise<void>(resolve => (sendSnapshots = resolve))
  const { anna, dan } = await beginInitialSync()
  await service.untilReceived(SYNC)
  expect(await runtime.ask('sendText', { phone: dan.phone, text: 'Come!' })).toMatchObject({ ok: true })
  await dan.untilRead(1)
  // Still 0 after the guest has read the message, which proves that the invitation did not wait
  // for the sync.
  expect(stored('creds').accountSyncCounter).toBe(0)

  sendSnapshots()
  await untilOnline()
  const hash = { data: anna.appState.collections.critical_unblock_low.hash.toString('base64') }
  // Version 1 comes from the single change made to this collection, and the hash must equal the
  // one the phone's side computed.
  expect(stored('app-state-sync-version-critical_unblock_low')).toMatchObject({ version: 1, hash })
  expect(stored('creds').me.name).toBe('Ann')
  expect(service.complaints).toEqual([])
})

it('requests no app state while its HKDF labels are not configured', async () => {
  // A process keeps the environment it was started with, so the one from beforeEach has to be
  // replaced.
  await runtime.kill()
  const unset = { ZODADEZ_APP_STATE_KEYS_LABEL: '', ZODADEZ_APP_STATE_HASH_LABEL: '' }
  runtime = startRuntimeProcess(place, { ...service.environment, ...unset })
  await runtime.event('boot')
  await beginInitialSync()
  await untilOnline()
  expect(stored('creds').processedHistoryMessages).toHaveLength(1)
  // Checked after the sync has ended, when a request would already have been made.
  expect(service.received(SYNC)).toEqual([])
})

it('fetches missed history at the next login, and invites with the contact tokens in it', async () => {
  const anna = service.addAccount({ phone: '972501234567' })
  const dan = service.addAccount({ phone: '972500000001' })
  dan.requiresToken = true
  await runtime.pair(anna)
  // The timestamp is in seconds, whereas Date.now() gives milliseconds.
  const chat = { id: dan.pn, tcToken: dan.token, tcTokenTimestamp: Math.floor(Date.now() / 1000) }
  const history = { syncType: proto.HistorySync.HistorySyncType.RECENT, conversations: [chat] }
  const [host] = service.media.hosts
  host!.fault = 'stall'
  await anna.write(anna, { protocolMessage: service.packHistory(history, { asFile: true }) }, { category: 'peer' })
  // The kill has to fall between two moments: the download has begun and the history is noted as
  // processed, but the stalled file has not arrived. The next process must then fetch it although
  // it is already noted.
  await eventually(() => expect(host!.requests).toHaveLength(1))
  await eventually(() => expect(stored('creds').processedHistoryMessages).toHaveLength(1))
  await runtime.kill()

  host!.fault = undefined
  runtime = startRuntimeProcess(place, service.environment)
  await runtime.event('ready')
  // Dan requires the token, so the send has to wait until the one from the history is on disk.
  await eventually(() => expect(readdirSync(join(place, 'wa-auth')).join()).toContain('tctoken-'))
  expect(await runtime.ask('sendText', { phone: dan.phone, text: 'Come!' })).toMatchObject({ ok: true })
  expect(service.complaints).toEqual([])
})
