/*
 * Compares two ways of decrypting the same 5,000 replies: through a connected socket and through
 * the Signal repository alone. The guests' side is driven with `ask`, whose commands
 * `setUpService` defines. Both ways work on one auth folder, and decrypting uses up Signal message
 * keys, so the folder is put back from a saved copy after each pass and the stanzas are delivered
 * anew for each turn.
 */
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Service } from '../dev/service'
import type { ClientDevice } from '../dev/service/client-device'
import { makeSignalRepository } from '../lib/Signal'
import { addTransactionCapability } from '../lib/Utils/keys/key-store'
import { useMultiFileAuthState } from '../lib/Utils/keys/use-multi-file-auth-state'
import type { BinaryNode } from '../lib/WABinary'
import { type Measurement, monitorStalls } from './measure'
import {
  connect,
  connectLinked,
  logger,
  type ServiceCommands,
  type ServiceProcess,
  startServiceProcess,
} from './service-process'

/**
 * Together with `REPLIES` this gives 50 × 100 = 5,000 messages, the figure in the measurement's
 * name.
 */
const GUESTS = 50
const REPLIES = 100
/** Turns differ by a fifth, and the socket is warm only after the first few. */
const TURNS = 8

/** Draining the offline queue after all guests have replied. Decryption should dominate, not the socket's overhead. */
export default async function measureOfflineQueue(): Promise<Measurement[]> {
  const place = mkdtempSync(join(tmpdir(), 'offline-queue-'))
  const [folder, saved] = [join(place, 'auth'), join(place, 'saved')]
  const serviceProcess = await startServiceProcess(import.meta.url)
  try {
    await invite(folder, serviceProcess)
    const replies = (await serviceProcess.ask('reply')) as BinaryNode[]
    // The copy has to be made here: after the invitations have set up the sessions, but before
    // anything decrypts a reply.
    cpSync(folder, saved, { recursive: true })

    // Each minimum is kept by itself, so the three may come from different turns.
    const best = { repository: Infinity, socket: Infinity, stall: Infinity }
    for (let turn = 0; turn < TURNS; turn++) {
      best.repository = Math.min(best.repository, await decryptAll(folder, replies))
      restore()
      const { elapsed, stall } = await receiveAll(folder, replies.length)
      best.socket = Math.min(best.socket, elapsed)
      best.stall = Math.min(best.stall, stall)
      restore()
      await serviceProcess.ask('repeat')
    }
    // If the repository's best is 1,000 ms and the socket's 2,000 ms, the value is 2, within the
    // limit of 2.3.
    return [
      { name: 'receive 5,000 offline messages', value: best.socket / best.repository, limit: 2.3 },
      { name: 'event loop stall, in ms', value: best.stall, limit: 50 },
    ]
  } finally {
    serviceProcess.stop()
    rmSync(place, { recursive: true })
  }

  function restore(): void {
    // Copying over the old folder would leave behind files that the saved copy does not have.
    rmSync(folder, { recursive: true })
    cpSync(saved, folder, { recursive: true })
  }
}

/** Pairs the device and messages every guest, so that their replies use established sessions. */
async function invite(folder: string, serviceProcess: ServiceProcess): Promise<void> {
  const { socket, saveCreds } = await connectLinked(folder, serviceProcess)
  for (const guest of (await serviceProcess.ask('guests')) as string[])
    await socket.sendMessage(guest, { text: 'Come!' })
  // Skip the initial sync: it would buffer events while waiting for a history that never comes
  socket.authState.creds.accountSyncCounter = 1
  await socket.end()
  // The counter was set directly on the object, so it is saved explicitly, in time for the
  // caller's copy of the folder.
  await saveCreds()
}

/** The baseline: the milliseconds that the Signal repository alone takes to decrypt the same messages. */
async function decryptAll(folder: string, stanzas: BinaryNode[]): Promise<number> {
  // Reading the folder anew picks up the restored sessions. This and building the repository
  // happen before the clock starts.
  const { state } = await useMultiFileAuthState(folder)
  const keys = addTransactionCapability(state.keys, logger, { maxCommitRetries: 1 })
  const repository = makeSignalRepository({ creds: state.creds, keys }, logger)
  const start = performance.now()
  for (const { attrs, content } of stanzas) {
    const [enc] = content as BinaryNode[]
    const type = enc!.attrs.type as 'msg' | 'pkmsg'
    await repository.decryptMessage({ jid: attrs.from!, type, ciphertext: enc!.content as Uint8Array })
  }
  return performance.now() - start
}

/** Times from the first message stanza to the last `messages.upsert`; that message's receipt is sent by then. */
async function receiveAll(folder: string, count: number): Promise<{ elapsed: number; stall: number }> {
  const { socket, saveCreds } = await connect(folder)
  let start = 0
  let stopMonitor!: () => number
  // `stopMonitor` is assigned only here. That is early enough, since the wait below ends only
  // after messages have come in.
  socket.ws.once('CB:message', () => {
    start = performance.now()
    stopMonitor = monitorStalls()
  })
  let heard = 0
  await new Promise<void>(done => {
    socket.ev.on('messages.upsert', ({ messages }) => {
      // Messages without conversation text do not count, so other upserts cannot end the timing
      // early.
      heard += messages.filter(({ message }) => message?.conversation).length
      if (heard === count) done()
    })
  })
  const elapsed = performance.now() - start
  const stall = stopMonitor()
  await socket.end()
  // Awaited, so that this write is over before the caller replaces the folder.
  await saveCreds()
  return { elapsed, stall }
}

/**
 * The commands share `device` and `replies`, which dictates their order: "scan" sets the device
 * that "reply" needs, and "reply" collects the stanzas that "repeat" delivers again.
 */
export function setUpService(service: Service): ServiceCommands {
  const host = service.addAccount({ phone: '491700000000' })
  const guests = Array.from({ length: GUESTS }, (_, at) => service.addAccount({ phone: `${491710000000 + at}` }))
  let device: ClientDevice
  let replies: BinaryNode[] = []

  return {
    async scan(qr) {
      device = await host.scan(qr)
    },
    guests: () => guests.map(({ pn }) => pn),
    async reply() {
      for (const guest of guests) await guest.untilRead(1)
      device.active = false
      // The guests take turns: all 50 write their first reply before any writes a second, so the
      // queue switches between sessions instead of holding 100 messages of one guest in a row.
      for (let reply = 0; reply < REPLIES; reply++) {
        for (const guest of guests)
          await guest.write(host, { conversation: 'With pleasure! Shall we bring something?' })
      }
      device.activate()
      // `decryptAll` expects an encrypted child in each stanza, and `receiveAll` waits for as many
      // texts as there are stanzas, so other tags must not get in.
      replies = device.offlineQueue.filter(({ tag }) => tag === 'message')
      return replies
    },
    repeat() {
      device.active = false
      for (const stanza of replies) device.deliver(stanza)
    },
  }
}
