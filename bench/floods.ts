import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep, setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { startRuntimeProcess } from '../dev/runtime-process'
import { type Service, startService } from '../dev/service'
import type { ClientDevice } from '../dev/service/client-device'
import type { SimulatedDevice } from '../dev/service/simulated-device'
import type { BinaryNode } from '../lib/WABinary'
import { proto } from '../ZIZidur'
import { type Measurement, memoryOf } from './measure'

const STRANGER = '666000000001'
const from = `${STRANGER}@s.whatsapp.net`

interface Flood {
  name: string
  stanzas(encrypt: (message: proto.Message) => Promise<BinaryNode>): Iterable<BinaryNode> | AsyncIterable<BinaryNode>
  /** The acks to wait for. Only the first few where the runtime may drop part of the flood. */
  acks: number
}

const FLOODS: Flood[] = [
  {
    name: '300 sender keys, and one of 60 kB',
    async *stanzas(encrypt) {
      const parts: BinaryNode[] = []
      for (let group = 0; group < 300; group++) parts.push(await encrypt(senderKey(`${group}@g.us`, 32)))
      yield message('many', parts)
      yield message('long', [await encrypt(senderKey('300@g.us', 60_000))])
    },
    acks: 0,
  },
  {
    name: '12 × 5 undecryptable messages',
    stanzas: () => times(60, at => message(`${at % 12}`, [noise(1)])),
    acks: 60,
  },
  {
    name: 'an id of 30 kB with 3,000 parts',
    stanzas: () => [message(longId(30_000), [...times(3000, () => noise(1))])],
    acks: 1,
  },
  {
    name: '4,000 undecryptable of 60 kB',
    stanzas: () => times(4000, at => message(`${at}`, [noise(60_000)])),
    acks: 20,
  },
  {
    name: '4,000 retry receipts, ids of 60 kB',
    stanzas: () => times(4000, () => ({ tag: 'receipt', attrs: { id: longId(60_000), from, type: 'retry' } })),
    acks: 4000,
  },
]

/** How much a stranger's stanzas add to the built runtime's peak RSS, each flood in a process of its own. */
export default async function measureFloods(): Promise<Measurement[]> {
  const measurements: Measurement[] = []
  for (const flood of FLOODS) {
    measurements.push({ name: `MB: ${flood.name}`, value: (await growthUnder(flood)) / 1e6, limit: 80 })
  }
  return measurements
}

async function growthUnder(flood: Flood): Promise<number> {
  const place = mkdtempSync(join(tmpdir(), 'floods-'))
  const service = await startService()
  const runtime = startRuntimeProcess(place, service.environment, () => {})
  try {
    await runtime.event('boot')
    const account = service.addAccount({ phone: '972501234567' })
    await runtime.pair(account)
    const host = [...account.devices.values()].at(-1) as ClientDevice
    await sleep(1000)

    const before = memoryOf(runtime.child.pid, 'VmRSS')
    await Promise.race([
      send(flood, service, host),
      runtime.event('connection-update').then(() => Promise.reject(new Error(`${flood.name}: the link has ended`))),
    ])
    return memoryOf(runtime.child.pid, 'VmHWM') - before
  } finally {
    await runtime.kill()
    await service.stop()
    rmSync(place, { recursive: true, force: true })
  }
}

/** Sends as fast as the connection allows. Resolves when the runtime has read everything. */
async function send({ stanzas, acks }: Flood, service: Service, host: ClientDevice): Promise<void> {
  const stranger = service.addAccount({ phone: STRANGER }).devices.get(0) as SimulatedDevice
  const connection = service.connection!
  for await (const stanza of stanzas(content => stranger.encrypt(content, host))) {
    connection.send(stanza)
    await yieldToEventLoop()
  }
  connection.send({ tag: 'notification', attrs: { id: 'last', from: '@s.whatsapp.net' } })
  while (!service.received('ack').some(ack => ack?.attrs.id === 'last')) await sleep(100)
  await service.untilReceived('ack', acks + 1)
  await sleep(1000)
}

function* times<T>(count: number, make: (at: number) => T): Iterable<T> {
  for (let at = 0; at < count; at++) yield make(at)
}

const message = (id: string, content: BinaryNode[]): BinaryNode => ({
  tag: 'message',
  attrs: { id, from, type: 'text', t: `${Math.floor(Date.now() / 1000)}` },
  content,
})

const noise = (length: number): BinaryNode => ({ tag: 'enc', attrs: { type: 'msg' }, content: randomBytes(length) })

const longId = (length: number) => randomBytes(length).toString('base64').slice(0, length)

function senderKey(groupId: string, chainKeyLength: number): proto.Message {
  const signingKey = Buffer.concat([Buffer.of(5), randomBytes(32)])
  const key = { id: 1, iteration: 0, chainKey: randomBytes(chainKeyLength), signingKey }
  const bytes = Buffer.concat([Buffer.of(0x33), proto.SenderKeyDistributionMessage.encode(key).finish()])
  return { senderKeyDistributionMessage: { groupId, axolotlSenderKeyDistributionMessage: bytes } }
}
