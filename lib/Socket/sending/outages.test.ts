import { linkSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { seededRandom } from '../../../dev/random'
import { type Account, type Reading, type Service, startService } from '../../../dev/service'
import { useMultiFileAuthState } from '../../Utils/keys/use-multi-file-auth-state'
import type { BinaryNode } from '../../WABinary/types'
import type { WASocket } from '../index'
import { linkHost } from './test-host'

let service: Service
let phones = 0
const newPerson = () => service.addAccount({ phone: `49170${1_000_000 + phones++}`, devices: 2 })
beforeAll(async () => {
  service = await startService()
})
afterAll(async () => {
  expect(service.complaints).toEqual([])
  await service.stop()
})

const textOf = ({ message }: Reading) => message.extendedTextMessage?.text

/** Snapshots a folder with hard links, which is safe because writes replace files by atomic rename. */
function snapshotFolder(from: string, to: string): void {
  mkdirSync(to)
  for (const name of readdirSync(from)) linkSync(join(from, name), join(to, name))
}

test('messages stay readable after the process is killed right after sending, and restarted from what is on disk', async () => {
  const home = mkdtempSync(join(tmpdir(), 'killed-'))
  const host = newPerson()
  const [anna, levi] = [newPerson(), newPerson()]
  const group = service.addGroup({ subject: 'Party', members: [host, anna, levi] })
  let folder = join(home, 'first')
  const first = await useMultiFileAuthState(folder)
  const connect = await linkHost(service, host, first.state)
  await first.saveCreds()
  /** Simulates a new process, on a disk slow enough to expose any write that is not awaited. */
  async function startProcess(): Promise<WASocket> {
    const { state } = await useMultiFileAuthState(folder)
    const { set } = state.keys
    state.keys.set = data => sleep(5).then(() => set(data))
    return connect({ auth: state })
  }

  const runs = [
    { to: anna, lost: false },
    { to: group, lost: true },
    { to: group, lost: false },
  ]
  for (const [number, { to, lost }] of runs.entries()) {
    const socket = await startProcess()
    const snapshot = join(home, `after ${number}`)
    const killAtMessage = (stanza: BinaryNode) => {
      if (stanza.tag === 'message') snapshotFolder(folder, snapshot)
      return stanza.tag === 'message'
    }
    service.cut(killAtMessage, { lost })
    await socket.sendMessage(to.jid, { text: `${number}` }).catch(() => {})
    await service.untilReceived('message', number + 1)
    folder = snapshot
  }
  const socket = await startProcess()
  for (const to of [anna, group]) await socket.sendMessage(to.jid, { text: 'last' })

  expect((await anna.untilRead(8)).map(textOf).sort()).toEqual(['0', '0', '2', '2', 'last', 'last', 'last', 'last'])
  expect((await levi.untilRead(4)).map(textOf).sort()).toEqual(['2', '2', 'last', 'last'])
  expect([host, anna, levi].flatMap(({ unreadable }) => unreadable)).toEqual([])
  await socket.end()
  rmSync(home, { recursive: true })
})

test.each([1, 2])('links cut at random (seed %i): each acknowledged message is read exactly once', async seed => {
  const host = newPerson()
  const connect = await linkHost(service, host)
  const guests = Array.from({ length: 20 }, newPerson)

  let latest = connect()
  let links = 1
  async function liveSocket(): Promise<WASocket> {
    const link = latest
    const socket = await link.catch(() => undefined)
    if (socket && !socket.ended.aborted) return socket
    if (latest === link) {
      latest = connect()
      links++
    }
    return liveSocket()
  }
  const acknowledged: { guest: Account; text: string }[] = []
  /** Only what has failed is sent again. */
  async function invite(guest: Account, text: string, attempt = 0): Promise<void> {
    const socket = await liveSocket()
    const messageId = `${guest.phone} ${text} ${attempt}`
    socket.waitForMessage(messageId, 0).then(
      () => acknowledged.push({ guest, text }),
      () => {},
    )
    await socket.sendMessage(guest.pn, { text }, { messageId }).catch(() => invite(guest, text, attempt + 1))
  }

  const chance = seededRandom(seed).fraction
  const faults = [true, false].map(lost =>
    service.cut(() => chance() < 0.03, { lost, times: Number.POSITIVE_INFINITY }),
  )
  // Some seeds cut too seldom in one round
  for (let round = 0; links <= 5 && round < 10; round++) {
    await Promise.all(guests.flatMap(guest => ['1', '2', '3'].map(text => invite(guest, `${round}.${text}`))))
  }
  for (const end of faults) end()
  await Promise.all(guests.map(guest => invite(guest, 'last')))
  expect(links).toBeGreaterThan(5)

  for (const guest of guests) {
    const read = () => guest.read.map(reading => `${textOf(reading)} on ${reading.device}`)
    const onBoth = (texts: string[]) => texts.flatMap(text => [`${text} on 0`, `${text} on 1`])
    await eventually(() => expect(read()).toEqual(expect.arrayContaining(onBoth(['last']))))
    const texts = acknowledged.filter(invitation => invitation.guest === guest).map(({ text }) => text)
    expect(read()).toEqual(expect.arrayContaining(onBoth(texts)))
    expect(read()).toHaveLength(new Set(read()).size)
  }
  expect([host, ...guests].flatMap(({ unreadable }) => unreadable)).toEqual([])
  const socket = await latest
  await socket.end()
})
