/*
 * Runs the Signal repository end to end between test devices, covering concurrent traffic, a
 * killed process, forged messages, storage failures and address formats. `startChat` gives two
 * devices a working session, and `write` and `read` wrap encryption and decryption of text.
 * Storage failures come from replacing `get` or `set` of a device's store, and the mocks must be
 * restored before the store is used normally again.
 */
import { execFile } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test, vi } from 'vitest'
import { seededRandom } from '../../dev/random'
import { BufferJSON } from '../Utils/keys/buffer-json'
import { makeTestDevice, type TestDevice } from './test-device'

const random = seededRandom()

const GUEST = '123@s.whatsapp.net'
const GUEST_LID = '777@lid'
const HOST = '555@s.whatsapp.net'
/**
 * Tells the deliberate failures apart from real ones, which count as lost messages.
 */
const FAILED = 'the send failed after this device was encrypted for'

type Socket = Pick<TestDevice, 'repository'>
const write = ({ repository }: Socket, jid: string, text: string) =>
  repository.encryptMessage({ jid, data: Buffer.from(text) })
type Sent = Awaited<ReturnType<typeof write>>
const read = async ({ repository }: Socket, jid: string, sent: Sent) =>
  Buffer.from(await repository.decryptMessage({ jid, ...sent })).toString()

/**
 * The guest can write back only after it has read the host's first message. The host has had no
 * reply at that point, so it goes on sending pre-key messages.
 */
async function startChat() {
  const [host, guest] = [makeTestDevice(), makeTestDevice()]
  await host.repository.injectE2ESession({ jid: GUEST, session: await guest.publishKeys() })
  expect(await read(guest, HOST, await write(host, GUEST, 'hello'))).toBe('hello')
  return { host, guest }
}

test('concurrent sends and replies on two sockets during a LID migration are each read exactly once', async () => {
  const [host, guest] = [makeTestDevice({ delayMs: 2 }), makeTestDevice({ delayMs: 2 })]
  // Two sockets of the same host: either may encrypt the next message or read the next reply, so
  // the session state has to be shared between them.
  const sockets = [host, host.openNextSocket()]
  const anySocket = () => random.pick(sockets)
  await host.repository.injectE2ESession({ jid: GUEST, session: await guest.publishKeys() })
  const underWay: { text: string; sent: Sent; toGuest: boolean }[] = []
  const lost: string[] = []

  const send = async (text: string) => {
    const socket = anySocket()
    const sent = socket.keys.transaction(async () => {
      // An odd number of messages under way picks the PN, an even one the LID if it is known. Both
      // addresses thus stay in use after the move.
      const jid = underWay.length % 2 ? GUEST : ((await socket.repository.lidMapping.getLIDForPN(GUEST)) ?? GUEST)
      // Queued before the transaction may fail, so the guest still has to read this message. If
      // the failure undid the session's progress, a later message would be encrypted with the same
      // key.
      underWay.push({ text, sent: await write(socket, jid, text), toGuest: true })
      if (random.fraction() < 0.1) throw new Error(FAILED)
    }, 'me')
    // An expected failure ends in true and records nothing; any other error is recorded as a loss.
    await sent.catch(({ message }) => message === FAILED || lost.push(`${text}: ${message}`))
  }
  const reply = async (text: string) => underWay.push({ text, sent: await write(guest, HOST, text), toGuest: false })
  const deliver = async () => {
    // A random position delivers messages out of order. With nothing under way the result is
    // undefined.
    const [message] = underWay.splice(random.below(underWay.length), 1)
    if (!message) return
    const { text, sent, toGuest } = message
    const reading = () => (toGuest ? read(guest, HOST, sent) : read(anySocket(), GUEST, sent))
    // Each message is read twice at once, and exactly one reading must succeed.
    const outcomes = await Promise.allSettled([reading(), reading()])
    const texts = outcomes.flatMap(outcome => (outcome.status === 'fulfilled' ? [outcome.value] : []))
    // Two successes would join to "a,a" and none to an empty string, so both differ from the text
    // "a".
    if (texts.join() !== text) lost.push(`${text}: ${outcomes.map(outcome => JSON.stringify(outcome))}`)
  }

  const move = async () => {
    await host.repository.lidMapping.storeLIDPNMappings([{ lid: GUEST_LID, pn: GUEST }])
    await host.repository.migrateSession(GUEST, GUEST_LID)
  }

  // `migrateSession` moves nothing for a user without a device list.
  await host.keys.set({ 'device-list': { 123: ['0'] } })
  await send('first')
  // The guest must read one message before the loop, since it has no session for its replies until
  // then.
  await deliver()
  for (let round = 0; round < 300; round++) {
    const work = [send(`host ${round}`), reply(`guest ${round}`), deliver(), deliver()]
    // Halfway through, the move runs alongside the sends, replies and deliveries of the same
    // round.
    if (round === 150) work.push(move())
    await Promise.all(work)
  }
  // Messages can still be left after the last round, and each one must prove readable.
  while (underWay.length) await deliver()
  expect(lost).toEqual([])
  // A leftover PN row would mean that a socket had stored the session under the old address after
  // the move.
  expect([...host.rows.keys()].filter(row => row.startsWith('session'))).toEqual(['session 777_1.0'])
})

test('a device that is killed right after encrypting goes on after a restart, and the peer reads everything', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'killed-'))
  const guest = makeTestDevice()
  const run = async (input: object) => {
    // Runs in a process of its own and keeps its state in the folder, so the next run is a real
    // restart. The output is written synchronously because the process kills itself straight
    // afterwards. That happens inside the transaction, so only what was stored by then survives.
    const script = `
      import { writeSync } from 'node:fs'
      import { pino } from 'pino'
      import { makeSignalRepository } from './lib/Signal'
      import { BufferJSON } from './lib/Utils/keys/buffer-json'
      import { addTransactionCapability } from './lib/Utils/keys/key-store'
      import { useMultiFileAuthState } from './lib/Utils/keys/use-multi-file-auth-state'
      const { session, reply, jid, text } = JSON.parse(process.argv.at(-1), BufferJSON.reviver)
      const { state, saveCreds } = await useMultiFileAuthState(${JSON.stringify(folder)})
      await saveCreds()
      const logger = pino({ level: 'silent' })
      const keys = addTransactionCapability(state.keys, logger, { maxCommitRetries: 1 })
      const repository = makeSignalRepository({ creds: state.creds, keys }, logger)
      if (session) await repository.injectE2ESession({ jid, session })
      if (reply) await repository.decryptMessage({ jid, ...reply })
      await keys.transaction(async () => {
        const sent = await repository.encryptMessage({ jid, data: Buffer.from(text) })
        writeSync(1, JSON.stringify(sent, BufferJSON.replacer))
        process.kill(process.pid, 'SIGKILL')
      }, 'me')`
    // The replacer and reviver carry the binary keys and ciphertexts through JSON in both
    // directions.
    const argument = JSON.stringify({ jid: GUEST, ...input }, BufferJSON.replacer)
    const killed = promisify(execFile)(process.execPath, [
      '--import',
      'tsx',
      '--input-type=module',
      '-e',
      script,
      argument,
    ])
    // The kill makes `execFile` reject, but the error still carries the output written before it.
    return JSON.parse((await killed.catch(error => error)).stdout, BufferJSON.reviver) as Sent
  }

  // The second run gets no session as input and has to go on from the one on disk.
  const sent = [await run({ text: 'one', session: await guest.publishKeys() }), await run({ text: 'two' })]
  // The later message is read first. Had the second run repeated the state of the first, "one"
  // could not be read further down.
  expect(await read(guest, HOST, sent[1]!)).toBe('two')
  const reply = await write(guest, HOST, 'reply')
  // The reply moves the session on in the third run, and the fourth has to continue from there.
  sent.push(await run({ text: 'three', reply }), await run({ text: 'four' }))
  // Read in the order four, one, three, so the guest also has to cope with gaps.
  for (const [index, text] of [
    [3, 'four'],
    [0, 'one'],
    [2, 'three'],
  ] as const) {
    expect(await read(guest, HOST, sent[index]!)).toBe(text)
  }
  await rm(folder, { recursive: true })
})

test('a forged pre-key message changes no row, a genuine one from a new identity starts a session', async () => {
  const { host, guest } = await startChat()
  await read(host, GUEST, await write(guest, HOST, 'hello host'))
  // A copy of the map, since `host.rows` itself goes on changing.
  const before = new Map(host.rows)
  const stranger = makeTestDevice()
  // The stranger opens a session of its own with the host; its message is then presented as if the
  // guest had sent it.
  await stranger.repository.injectE2ESession({ jid: HOST, session: await host.publishKeys() })
  const { type, ciphertext } = await write(stranger, HOST, 'hello')
  const forged = Buffer.from(ciphertext)
  // Flipping a single bit is enough to make decryption fail.
  forged[forged.length - 30]! ^= 1
  await expect(read(host, GUEST, { type, ciphertext: forged })).rejects.toThrow()
  // `toBe` demands the very same value, so even rewriting a row with equal content would fail.
  for (const [row, value] of before) expect(host.rows.get(row)).toBe(value)
  expect(await read(guest, HOST, await write(host, GUEST, 'still here'))).toBe('still here')

  // The untouched original still works, so the forged copy has not used up the pre-key it names.
  expect(await read(host, GUEST, { type, ciphertext })).toBe('hello')
  // A genuine message replaces the identity stored for the guest's address with the stranger's.
  expect(host.rows.get('identity-key 123.0')).toEqual((await stranger.publishKeys()).identityKey)
  expect(await read(stranger, HOST, await write(host, GUEST, 'a new phone?'))).toBe('a new phone?')
})

test("a message is decrypted even if the sender's identity key cannot be saved", async () => {
  const [host, guest] = [makeTestDevice(), makeTestDevice()]
  await guest.repository.injectE2ESession({ jid: HOST, session: await host.publishKeys() })
  // Taken out before the spy replaces it, so that the mock can pass other writes through.
  const { set } = host.store
  vi.spyOn(host.store, 'set').mockImplementation(async data => {
    // Only writes that include an identity key fail; the session itself is still stored.
    if (data['identity-key']) throw new Error('no space left on device')
    await set(data)
  })
  expect(await read(host, GUEST, await write(guest, HOST, 'hello'))).toBe('hello')
  vi.restoreAllMocks()
})

test('encrypting and decrypting fail when the session or sender key cannot be stored', async () => {
  const { host, guest } = await startChat()
  const [group, data] = ['120363@g.us', Buffer.from('to all')]
  const toAll = await guest.repository.encryptGroupMessage({ group, meId: GUEST, data })
  const item = { groupId: group, axolotlSenderKeyDistributionMessage: toAll.senderKeyDistributionMessage }
  await host.repository.processSenderKeyDistributionMessage({ item, authorJid: GUEST })
  await host.repository.getSenderKeyDistributionMessage({ group, meId: HOST })
  // The guest has read from the host, so its message is an ordinary one, while the host, still
  // without a reply, sends a pre-key message. Both are made while the stores still work.
  const [message, preKeyMessage] = [await write(guest, HOST, 'hello'), await write(host, GUEST, 'hello')]

  for (const { store } of [host, guest]) vi.spyOn(store, 'set').mockRejectedValue(new Error('no space left on device'))
  const outcomes = await Promise.allSettled([
    write(host, GUEST, 'hello'),
    read(host, GUEST, message),
    read(guest, HOST, preKeyMessage),
    host.repository.encryptGroupMessage({ group, meId: HOST, data }),
    host.repository.decryptGroupMessage({ group, authorJid: GUEST, msg: toAll.ciphertext }),
  ])
  // A fulfilled outcome has no `reason`, so the match requires all five operations to reject.
  // Handing out a result while the advanced key state was not stored would let the same key be
  // used again.
  expect(outcomes).toMatchObject(Array(5).fill({ reason: { message: 'no space left on device' } }))
  vi.restoreAllMocks()
})

test('the base key that a caller gets is a copy', async () => {
  const { host, guest } = await startChat()
  const info = await host.repository.getSessionInfo(GUEST)
  expect(info?.registrationId).toBe(guest.creds.registrationId)
  // Copied first, because `fill` overwrites the caller's buffer in place.
  const baseKey = Buffer.from(info!.baseKey)
  info!.baseKey.fill(0)
  expect((await host.repository.getSessionInfo(GUEST))?.baseKey).toEqual(baseKey)
})

test('a failed read of the store leaves the stored session in place', async () => {
  const { host, guest } = await startChat()
  const session = await guest.publishKeys()
  const row = host.rows.get('session 123.0')
  vi.spyOn(host.store, 'get').mockImplementation(async type => {
    if (type === 'session') throw new Error('too many open files')
    return {}
  })
  // If the failed read passed for a missing session, the injection would go on and overwrite the
  // stored one.
  await expect(host.repository.injectE2ESession({ jid: GUEST, session })).rejects.toThrow('too many open files')
  // Validation reports a failed read as a reason of its own, distinct from "no session", and
  // doesn't throw.
  expect(await host.repository.validateSession(GUEST)).toEqual({ exists: false, reason: 'validation error' })
  vi.restoreAllMocks()
  expect(host.rows.get('session 123.0')).toBe(row)
})

// The server shows as a number after the user: 1 for lid, 128 for hosted, 129 for hosted.lid and
// none for s.whatsapp.net. A JID without a device gets 0.
test.each([
  ['7@lid', '7_1.0'],
  ['7:5@s.whatsapp.net', '7.5'],
  ['7:99@hosted', '7_128.99'],
  ['7:3@hosted.lid', '7_129.3'],
])('the Signal address of %s is %s', (jid, address) => {
  expect(makeTestDevice().repository.jidToSignalProtocolAddress(jid)).toBe(address)
})

// Device 99 on the user server is refused here, although the LID mapping accepts it and answers
// with the hosted server.
test.each([
  ['7:99@s.whatsapp.net', 'device 99'],
  ['@s.whatsapp.net', 'user is empty'],
  ['7', 'Not a JID'],
])('"%s" has no Signal address: %s', (jid, reason) => {
  expect(() => makeTestDevice().repository.jidToSignalProtocolAddress(jid)).toThrow(reason)
})
