/*
 * Counts the chain steps that reading a stanza costs, by spying on `hmacSign`, and checks that
 * forged messages stay within bounds while late ones are still read. `hostWithSessions` gives a
 * host a number of sessions with one guest. `forgery` and `groupForgery` make parts that fail only
 * after steps have been taken, and `receive` reads a stanza and reports its steps, in total and
 * per turn of the event loop.
 */
import { randomBytes } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { Curve, generateSignalPubKey, hmacSign } from '../Utils/common/crypto'
import { decryptMessageNode } from '../Utils/incoming/decrypt-wa-message'
import { encodeWAMessage } from '../Utils/records/message-plaintext'
import { keyhelper, SenderKeyDistributionMessage, SenderKeyMessage } from './Group'
import { writeSignalMessage } from './Session/messages'
import { logger, makeTestDevice, type TestDevice } from './test-device'

vi.mock('../Utils/common/crypto', { spy: true })

const GUEST = '123@s.whatsapp.net'
const HOST = '555@s.whatsapp.net'
const GROUP = '120363@g.us'

interface Part {
  type: string
  ciphertext: Uint8Array
}

const write = ({ repository }: TestDevice, jid: string, conversation = 'hello') =>
  repository.encryptMessage({ jid, data: encodeWAMessage({ conversation }) })

/** Decrypts a stanza. Returns its text or error, the chain steps taken, and the most in one turn of the event loop. */
async function receive({ repository }: TestDevice, parts: Part[]) {
  const content = parts.map(({ type, ciphertext }) => ({ tag: 'enc', attrs: { type }, content: ciphertext }))
  const stanza = { tag: 'message', attrs: { id: 'A', from: GROUP, participant: GUEST }, content }
  const { fullMessage, decrypt } = decryptMessageNode(stanza, HOST, '', repository, logger)

  const turns: number[] = []
  let timer: NodeJS.Immediate | undefined
  const endTurn = () => {
    // A step derives the next chain key by an HMAC over the single byte 2. The one over 1, for the
    // message key, is left out, so a step counts once.
    turns.push(vi.mocked(hmacSign).mock.calls.filter(([data]) => data.length === 1 && data[0] === 2).length)
    vi.mocked(hmacSign).mockClear()
    timer = setImmediate(endTurn)
  }
  endTurn()
  // Drops the count that the setup left behind; the timer keeps running.
  turns.length = 0
  await decrypt()
  clearImmediate(timer)
  // Collects the steps since the last turn. It also sets a new timer, which must be cleared or it
  // would go on for ever.
  endTurn()
  clearImmediate(timer)

  const outcome = fullMessage.message?.conversation ?? fullMessage.messageStubParameters?.[0]
  return { outcome, steps: turns.reduce((sum, steps) => sum + steps), atOnce: Math.max(...turns) }
}

/** `late` is a message of the first session, sent under a new ratchet key after `lost` skipped ones. */
async function hostWithSessions(count: number, lost = 0) {
  const [host, guest] = [makeTestDevice(), makeTestDevice()]
  await host.repository.lidMapping.storeLIDPNMappings([{ lid: '777@lid', pn: GUEST }])
  let late: Part | undefined
  for (let session = 0; session < count; session++) {
    await guest.repository.injectE2ESession({ jid: HOST, session: await host.publishKeys() })
    await receive(host, [await write(guest, HOST)])
    await guest.repository.decryptMessage({ jid: HOST, ...(await write(host, GUEST)) })
    // Brings `lost` to 0 in the first session, so later ones skip nothing; `??=` likewise writes
    // `late` just once.
    for (; lost > 0; lost--) await write(guest, HOST)
    late ??= await write(guest, HOST, 'late')
  }
  return { host, guest, late: late! }
}

/**
 * No session knows the ratchet key, so each one tried must derive a new chain and step to
 * `counter` before the random MAC fails.
 */
function forgery(counter: number): Part {
  const ratchetKey = generateSignalPubKey(Curve.generateKeyPair().public)
  const content = writeSignalMessage({ ratchetKey, counter, ciphertext: randomBytes(16) })
  return { type: 'msg', ciphertext: Buffer.concat([content, randomBytes(8)]) }
}

/**
 * The signature is valid, since the host was given its key, so the message fails only after the
 * chain has been stepped to `iteration`.
 */
async function groupForgery({ repository }: TestDevice, iteration: number): Promise<Part> {
  const signing = keyhelper.generateSenderSigningKey()
  const distribution = SenderKeyDistributionMessage.create(1, 0, randomBytes(32), signing.public)
  const item = { groupId: GROUP, axolotlSenderKeyDistributionMessage: distribution.serialize() }
  await repository.processSenderKeyDistributionMessage({ item, authorJid: GUEST })
  return { type: 'skmsg', ciphertext: SenderKeyMessage.create(1, iteration, Buffer.of(1), signing.private).serialize() }
}

test('all parts of a stanza share one budget of chain steps, and the event loop gets turns', async () => {
  // One open and 20 closed sessions, the most a record keeps. With no shared budget, 1990 steps in
  // each would come to 41,790.
  const { host } = await hostWithSessions(21)
  const [single, group] = [forgery(1990), await groupForgery(host, 1990)]
  for (const parts of [[single], [single, single, single], [group, single], [single, group], [forgery(20), group]]) {
    const { outcome, steps, atOnce } = await receive(host, parts)
    expect(outcome).toMatch(/Bad MAC|InvalidMessageException/)
    expect(steps).toBeGreaterThanOrEqual(1990)
    expect(steps).toBeLessThanOrEqual(4500)
    expect(atOnce).toBeLessThanOrEqual(2000)
  }
})

test('deriving the keys of a message that cannot be decrypted costs its chain steps once, not twice', async () => {
  const { host } = await hostWithSessions(1)
  const { outcome, steps } = await receive(host, [forgery(100)])
  expect(outcome).toBe('Bad MAC')
  // Counters 0 to 100 take 101 steps; deriving the chain a second time would double that.
  expect(steps).toBeLessThanOrEqual(101)
})

// Trying all sessions takes about 21 × 150 = 3150 or 2 × 2000 = 4000 steps, which one stanza's
// budget must allow.
test.each([
  { sessions: 21, lost: 150 },
  { sessions: 2, lost: 2000 },
])('a late message in the oldest of $sessions sessions is read after $lost lost ones', async ({ sessions, lost }) => {
  const { host, late } = await hostWithSessions(sessions, lost)
  await receive(host, [forgery(2000)])
  expect(await receive(host, [late])).toMatchObject({ outcome: 'late' })
})
