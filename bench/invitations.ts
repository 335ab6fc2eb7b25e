import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PNG } from 'pngjs'
import type { Payload, RuntimeProcess } from '../dev/runtime-process'
import type { Service } from '../dev/service'
import type { SignalDataSet } from '../lib'
import { aesEncrypWithIV, Curve, generateSignalPubKey, hkdf, hmacSign, signedKeyPair } from '../lib/Utils/common/crypto'
import type { Measurement } from './measure'
import { connectLinked, type ServiceCommands, type ServiceProcess, startServiceProcess } from './service-process'
import { startWatchedRuntime, takePeaks } from './watch'

const GUESTS = 1000
/** Invitations and their baseline alternate in runs of this size, so that machine load affects both. */
const RUN = 50
const OPEN_FILES = 256
const PICTURE_TURNS = 3

/** A host invites everybody, by text and by picture. */
export default async function measureInvitations(): Promise<Measurement[]> {
  const place = mkdtempSync(join(tmpdir(), 'invitations-'))
  const serviceProcess = await startServiceProcess(import.meta.url)
  try {
    const texts = await measureTexts(join(place, 'auth'), serviceProcess)
    const pictures = await measurePictures(place, serviceProcess)
    await serviceProcess.ask('checkReadings')
    return [...texts, ...pictures]
  } finally {
    serviceProcess.stop()
    rmSync(place, { recursive: true, force: true })
  }
}

/**
 * Each text goes to two devices of the guest and two of the host. It is compared with what it can't avoid: encrypting
 * four messages and writing four sessions; at first contact, twelve row writes and two sessions' curve operations.
 */
async function measureTexts(folder: string, serviceProcess: ServiceProcess): Promise<Measurement[]> {
  const { socket, state, saveCreds } = await connectLinked(folder, serviceProcess)
  const guests = (await serviceProcess.ask('guests')) as string[]
  // A new one for each session, since checking a signature prepares its key once
  const bundles = Array.from({ length: 2 * guests.length }, makeBundle)

  async function invite(
    text: string,
    unavoidable: (writeFourRows: () => Promise<void>) => Promise<void>,
  ): Promise<number> {
    const spent = { inviting: 0, unavoidable: 0 }
    for (let first = 0; first < guests.length; first += RUN) {
      const run = guests.slice(first, first + RUN)
      const start = performance.now()
      await Promise.all(run.map(guest => socket.sendMessage(guest, { text })))
      const sent = performance.now()
      const sessions = (await state.keys.get('session', someSessions(folder))) as SignalDataSet['session']
      const ready = performance.now()
      for (const _ of run) await unavoidable(async () => state.keys.set({ session: sessions }))
      spent.inviting += sent - start
      spent.unavoidable += performance.now() - ready
    }
    return spent.inviting / spent.unavoidable
  }
  const first = await invite('Anna and Levi are getting married', async writeFourRows => {
    for (const bundle of bundles.splice(-2)) bareAgreement(state.creds.signedIdentityKey.private, bundle)
    for (let rows = 0; rows < 12; rows += 4) await writeFourRows()
  })
  const next = await invite('It begins at eight', async writeFourRows => {
    for (let device = 0; device < 4; device++) bareEncryption()
    await writeFourRows()
  })
  await socket.end()
  await saveCreds()
  return [
    { name: 'text, beside its writes and ciphers', value: next, limit: 3 },
    { name: 'first contact, beside writes and curves', value: first, limit: 4 },
  ]
}

function makeBundle() {
  const identity = Curve.generateKeyPair()
  const { keyPair, signature } = signedKeyPair(identity, 1)
  return { identity: identity.public, signed: keyPair.public, signature, oneTime: Curve.generateKeyPair().public }
}

/** What beginning one session takes: a signature check, two key pairs and five agreements. */
function bareAgreement(ownIdentity: Uint8Array, peer: ReturnType<typeof makeBundle>): void {
  Curve.verify(peer.identity, generateSignalPubKey(peer.signed), peer.signature)
  const [base, ratchet] = [Curve.generateKeyPair(), Curve.generateKeyPair()]
  Curve.sharedKey(ownIdentity, peer.signed)
  for (const key of [peer.identity, peer.signed, peer.oneTime]) Curve.sharedKey(base.private, key)
  Curve.sharedKey(ratchet.private, peer.signed)
}

const [CHAIN_KEY, PLAINTEXT] = [randomBytes(32), randomBytes(80)]

/** What one message takes: a chain step, its keys, the cipher and the MAC. */
function bareEncryption(): void {
  hmacSign(Buffer.of(2), CHAIN_KEY)
  const keys = hkdf(hmacSign(Buffer.of(1), CHAIN_KEY), 80)
  hmacSign(aesEncrypWithIV(PLAINTEXT, keys.subarray(0, 32), keys.subarray(64)), keys.subarray(32, 64))
}

/** Each batch comes from a newly paired device. The event loop's best counts, since other processes interfere. */
async function measurePictures(place: string, serviceProcess: ServiceProcess): Promise<Measurement[]> {
  let [failed, taken, stall] = [0, 0, Number.POSITIVE_INFINITY]
  for (let turn = 0; turn < PICTURE_TURNS; turn++) {
    const batch = await sendPictures(join(place, `phone-${turn}`), serviceProcess)
    failed += batch.failed
    taken = Math.max(taken, batch.taken)
    stall = Math.min(stall, batch.stall)
  }
  return [
    { name: `pictures that were not sent, of ${PICTURE_TURNS * GUESTS}`, value: failed, limit: 0 },
    { name: 'MB taken by pictures after the first', value: taken, limit: 45 },
    { name: 'event loop stall by pictures, in ms', value: stall, limit: 50 },
  ]
}

/** All pictures at once, through the built runtime, under a low limit on open files. */
async function sendPictures(place: string, serviceProcess: ServiceProcess) {
  const runtime = startWatchedRuntime(place, serviceProcess.environment)
  try {
    await runtime.event('boot')
    execFileSync('prlimit', ['--pid', `${runtime.child.pid}`, `--nofile=${OPEN_FILES}`])
    await runtime.pair({ scan: qr => serviceProcess.ask('scan', qr) })

    const guests = (await serviceProcess.ask('guests')) as string[]
    const invite = (guest = '') =>
      runtime.command('sendImage', { phone: guest.split('@')[0], text: 'Come!', useCachedImage: true })
    runtime.command('setImage', { imageBase64: makePicture().toString('base64'), mimeType: 'image/png' })
    // The first send also generates the thumbnail, which the others reuse
    const sent = runtime.event('send-result')
    invite(guests[0])
    if (!(await sent).ok) throw new Error('the first picture was not sent')

    await takePeaks(runtime)
    const before = await takePeaks(runtime)
    const results = collect(runtime, 'send-result', guests.length)
    for (const guest of guests) invite(guest)
    const failed = (await results).filter(({ ok }) => !ok)
    const { stall, resident } = await takePeaks(runtime)
    return { failed: failed.length, taken: resident - before.resident, stall }
  } finally {
    await runtime.kill()
  }
}

const collect = (runtime: RuntimeProcess, wanted: string, count: number): Promise<Payload[]> =>
  new Promise(done => {
    const found: Payload[] = []
    runtime.lines.on('line', line => {
      const { name, payload } = JSON.parse(line)
      if (name === wanted && found.push(payload) === count) done(found)
    })
  })

/** 200 kB, since random pixels don't compress. */
export function makePicture(): Buffer {
  const picture = new PNG({ width: 250, height: 200 })
  picture.data = randomBytes(picture.data.length)
  return PNG.sync.write(picture, { colorType: 6 })
}

const someSessions = (folder: string): string[] =>
  readdirSync(folder)
    .flatMap(name => /^session-(.+)\.json$/.exec(name)?.[1] ?? [])
    .slice(0, 4)

export function setUpService(service: Service): ServiceCommands {
  const host = service.addAccount({ phone: '491700000000', devices: 2 })
  const guests = Array.from({ length: GUESTS }, (_, at) =>
    service.addAccount({ phone: `${491710000000 + at}`, devices: 2 }),
  )
  // They decrypt only after all invitations are sent, so that this does not slow the service down
  const resumeAll = [host, ...guests].map(account => account.pauseDevices())

  return {
    scan: async qr => void (await host.scan(qr)),
    guests: () => guests.map(({ pn }) => pn),
    /** Every device reads two texts and the pictures. */
    async checkReadings() {
      for (const resume of resumeAll) resume()
      for (const guest of guests) await guest.untilRead(2 * (2 + PICTURE_TURNS))
      const unreadable = [host, ...guests].flatMap(account => account.unreadable)
      if (unreadable.length) throw new Error(`${unreadable.length} invitations could not be read`)
    },
  }
}
