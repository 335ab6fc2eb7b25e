import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Service } from '../dev/service'
import type { ClientDevice } from '../dev/service/client-device'
import type { SimulatedDevice } from '../dev/service/simulated-device'
import type { BinaryNode, WASocket } from '../lib'
import { keyhelper, SenderChainKey, SenderKeyDistributionMessage, SenderKeyMessage } from '../lib/Signal/Group'
import { MAC_LENGTH, writeSignalMessage } from '../lib/Signal/Session/messages'
import { aesEncrypWithIV, Curve, generateSignalPubKey } from '../lib/Utils/common/crypto'
import { encodeWAMessage } from '../lib/Utils/records/message-plaintext'
import { type Measurement, monitorStalls } from './measure'
import { connectLinked, type ServiceCommands, type ServiceProcess, startServiceProcess } from './service-process'

const GUESTS = 20
const SESSIONS = 21
const CHILDREN = 20
/** The most skipped messages in a chain that a receiver accepts. */
const GAP = 2000
const STANZAS_PER_SECOND = 10
const TURNS = 3
const TURN_MS = 1500

/** Only the first attack triggers a retry receipt, whose delay throttles the stranger. */
const ATTACKS = ['forgeries', 'text and forgeries', 'group gaps'] as const
type Attack = (typeof ATTACKS)[number]

/** A stranger sends stanzas that are expensive to decrypt, while the host sends a batch of texts. */
export default async function measureHostileStanza(): Promise<Measurement[]> {
  const place = mkdtempSync(join(tmpdir(), 'hostile-stanza-'))
  const serviceProcess = await startServiceProcess(import.meta.url)
  try {
    const { socket, saveCreds } = await connectLinked(join(place, 'auth'), serviceProcess)
    const guests = (await serviceProcess.ask('guests')) as string[]
    await serviceProcess.ask('beginSessions')
    await textsPerSecond(socket, guests)

    const measurements: Measurement[] = []
    for (const attack of ATTACKS) measurements.push(...(await measureAttack(attack, socket, guests, serviceProcess)))
    await socket.end()
    await saveCreds()
    return measurements
  } finally {
    serviceProcess.stop()
    rmSync(place, { recursive: true, force: true })
  }
}

/** Batches with and without the attack alternate, so that machine load affects both; the best of each counts. */
async function measureAttack(
  attack: Attack,
  socket: WASocket,
  guests: string[],
  serviceProcess: ServiceProcess,
): Promise<Measurement[]> {
  const best = { baseline: 0, underAttack: 0, stall: Infinity }
  // Warm-up: fills the stranger's key store rows, so that every turn does the same work
  await serviceProcess.ask('attack', attack)
  await sleep(1000)
  await serviceProcess.ask('stopAttack')

  for (let turn = 0; turn < TURNS; turn++) {
    best.baseline = Math.max(best.baseline, await textsPerSecond(socket, guests))
    const stopMonitor = monitorStalls()
    await serviceProcess.ask('attack', attack)
    best.underAttack = Math.max(best.underAttack, await textsPerSecond(socket, guests))
    await serviceProcess.ask('stopAttack')
    best.stall = Math.min(best.stall, stopMonitor())
  }
  // Group gaps give ratios of up to 2.4 on a quiet machine
  const limit = attack === 'group gaps' ? 3 : 2
  return [
    { name: `${attack}: batch slowed by`, value: best.baseline / best.underAttack, limit },
    { name: `${attack}: event loop stall, in ms`, value: best.stall, limit: 50 },
  ]
}

async function textsPerSecond(socket: WASocket, guests: string[]): Promise<number> {
  const start = performance.now()
  let sent = 0
  for (; performance.now() - start < TURN_MS; sent += guests.length) {
    await Promise.all(guests.map(guest => socket.sendMessage(guest, { text: 'Anna and Levi are getting married' })))
  }
  return (1000 * sent) / (performance.now() - start)
}

const enc = (type: string, content: Uint8Array): BinaryNode => ({ tag: 'enc', attrs: { v: '2', type }, content })

/** With an unknown ratchet key it may belong to any session, and its MAC fails only after the whole gap is derived. */
function forgery(): BinaryNode {
  const ratchetKey = generateSignalPubKey(Curve.generateKeyPair().public)
  const content = writeSignalMessage({ ratchetKey, counter: GAP, previousCounter: 0, ciphertext: randomBytes(16) })
  return enc('msg', Buffer.concat([content, randomBytes(MAC_LENGTH)]))
}

/** A sender key and a valid message after the widest gap, so that the receiver has to store the skipped keys. */
function makeGroupGap() {
  const seed = keyhelper.generateSenderKey()
  const signing = keyhelper.generateSenderSigningKey()
  let chain = new SenderChainKey(0, seed)
  while (chain.getIteration() < GAP) chain = chain.getNext()
  const key = chain.getSenderMessageKey()
  const ciphertext = aesEncrypWithIV(encodeWAMessage({ conversation: 'Hello' }), key.getCipherKey(), key.getIv())
  return (keyId: number) => ({
    distribution: SenderKeyDistributionMessage.create(keyId, 0, seed, signing.public).serialize(),
    message: enc('skmsg', SenderKeyMessage.create(keyId, GAP, ciphertext, signing.private).serialize()),
  })
}

export function setUpService(service: Service): ServiceCommands {
  const host = service.addAccount({ phone: '491700000000', devices: 2 })
  const guests = Array.from({ length: GUESTS }, (_, at) =>
    service.addAccount({ phone: `${491710000000 + at}`, devices: 2 }),
  )
  // Otherwise the service would be busy decrypting for them
  for (const account of [host, ...guests]) account.pauseDevices()
  const stranger = service.addAccount({ phone: '491720000000' })
  const phone = stranger.devices.get(0) as SimulatedDevice
  const group = service.addGroup({ subject: 'Strangers', members: [stranger, host] }).jid
  const forgeries = Array.from({ length: CHILDREN }, forgery)
  const groupGap = makeGroupGap()
  let device: ClientDevice
  let timer: NodeJS.Timeout | undefined
  /** One stanza is encrypted at a time: two at once would get the same counter. */
  let attacking: Promise<unknown> = Promise.resolve()
  let written = 0

  function write(content: BinaryNode[], attrs: BinaryNode['attrs'] = {}): string {
    const [id, t] = [`STRANGER${++written}`, `${Math.floor(Date.now() / 1000)}`]
    device.deliver({ tag: 'message', attrs: { id, t, type: 'text', from: stranger.pn, ...attrs }, content })
    return id
  }
  const text = () => phone.encrypt({ conversation: 'Hello' }, device)

  /** Waits for the host's receipt for a valid message queued behind the others. Throws if it is a retry receipt. */
  async function catchUp(): Promise<void> {
    const id = write([await text()])
    let receipt: BinaryNode | undefined
    while (!receipt) {
      await sleep(20)
      receipt = service.received('receipt').find(stanza => stanza?.attrs.id === id)
    }
    if (receipt.attrs.type === 'retry') throw new Error("the host could not read the stranger's text")
  }

  const attacks: Record<Attack, () => Promise<string>> = {
    forgeries: async () => write(forgeries),
    'text and forgeries': async () => write([await text(), ...forgeries]),
    async 'group gaps'() {
      const { distribution, message } = groupGap(written)
      const senderKeyDistributionMessage = { groupId: group, axolotlSenderKeyDistributionMessage: distribution }
      const senderKey = await phone.encrypt({ senderKeyDistributionMessage }, device)
      return write([senderKey, message, ...forgeries], { from: group, participant: stranger.pn })
    },
  }

  return {
    async scan(qr) {
      device = await host.scan(qr)
    },
    guests: () => guests.map(({ pn }) => pn),
    async beginSessions() {
      for (let session = 0; session < SESSIONS; session++) {
        write([await phone.encrypt({ conversation: 'Hello' }, device, device.takeKeyBundle())])
      }
      await catchUp()
    },
    attack(attack) {
      timer = setInterval(() => {
        attacking = attacking.then(attacks[attack as Attack])
      }, 1000 / STANZAS_PER_SECOND)
    },
    async stopAttack() {
      clearInterval(timer)
      await attacking
      await catchUp()
    },
  }
}
