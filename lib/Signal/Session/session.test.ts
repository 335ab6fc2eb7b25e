/*
 * Exchanges messages between our session code and an independent Signal library, so that both must
 * agree on the wire format and on the ratchet state. Tests pass one side's published keys to the
 * other's `begin`, then carry the encrypted messages by hand, which lets them lose, delay, repeat
 * or alter some. Our side's session state is the serialised record in `we.stored`. Tests keep a
 * reference to it to show that a failed read stored nothing, or replace it to go on from another
 * state.
 */
import { ed25519 } from '@noble/curves/ed25519.js'
import { describe, expect, test } from 'vitest'
import { seededRandom } from '../../../dev/random'
import { Curve, generateSignalPubKey } from '../../Utils/common/crypto'
import { BufferJSON } from '../../Utils/keys/buffer-json'
import { deserializeRecord, mergeRecords, PREKEY_TYPE, serializeRecord } from '.'
import { readPreKeyMessage, writePreKeyMessage } from './messages'
import { ourParty, type Sent, theirParty } from './test-parties'

const KEY_IS_GONE = 'Key used already or never filled'

describe.each([
  { name: 'we begin', weBegin: true },
  { name: 'they begin', theyBegin: true },
  { name: 'we begin without a one-time pre-key', weBegin: true, withPreKey: false },
  { name: 'they begin without a one-time pre-key', theyBegin: true, withPreKey: false },
  { name: 'both begin at once', weBegin: true, theyBegin: true },
])('$name', ({ weBegin = false, theyBegin = false, withPreKey = true }) => {
  test.each([1, 2, 3, 4, 5])('and each message that arrives is read once (schedule %i)', async seed => {
    const [we, they] = [ourParty(), theirParty()]
    if (weBegin) await we.begin(they.publishKeys(withPreKey))
    if (theyBegin) await they.begin(we.publishKeys(withPreKey))
    const chance = seededRandom(seed).below
    // `underWay` holds messages sent but not delivered, each with the round it was written in. A
    // side that did not begin cannot write until it has read a message, which gives it a session.
    const sides = [
      { writer: we, reader: they, canWrite: weBegin, underWay: [] as [number, Sent][], read: 0 },
      { writer: they, reader: we, canWrite: theyBegin, underWay: [] as [number, Sent][], read: 0 },
    ]

    for (let round = 0; round < 200; round++) {
      const [side, other] = chance(2) ? [sides[0]!, sides[1]!] : [sides[1]!, sides[0]!]
      if (side.canWrite) side.underWay.push([round, await side.writer.encrypt(`message ${round}`)])
      // With four under way, any index from `chance(4)` exists. A round adds at most one and takes
      // one out at four, so the list never grows longer.
      if (side.underWay.length < 4) continue

      // Deliver old messages first: both sides drop a chain's keys after too many ratchet steps
      const isLate = side.underWay[0]![0] < round - 15
      // In round 40 a message from round 24 is late (24 < 25) and goes out first; if the oldest is
      // from round 25, any of the four may be picked.
      const [[written, sent]] = side.underWay.splice(isLate ? 0 : chance(4), 1) as [[number, Sent]]
      const isLost = chance(10) === 0
      if (isLost) continue
      expect(await side.reader.decrypt(sent)).toBe(`message ${written}`)
      if (side.reader === we && chance(3) === 0) await expect(we.decrypt(sent)).rejects.toThrow(KEY_IS_GONE)
      other.canWrite = true
      side.read++
      // The record must survive storage as JSON. It exists by now in each case: either we began,
      // or we have read a message.
      we.stored = JSON.parse(JSON.stringify(we.stored, BufferJSON.replacer), BufferJSON.reviver)
    }
    expect(Math.min(...sides.map(({ read }) => read))).toBeGreaterThan(50)
  })
})

test('pre-key messages go out until the peer has answered', async () => {
  const [we, they] = [ourParty(), theirParty()]
  await we.begin(they.publishKeys())
  const first = [await we.encrypt('one'), await we.encrypt('two')]
  expect(first.map(({ type }) => type)).toEqual([PREKEY_TYPE, PREKEY_TYPE])
  // The second one names a one-time pre-key that the first has consumed
  for (const sent of first) await they.decrypt(sent)
  // Reading the answer proves that the peer has the session, so the key ids in `pending` need not
  // be sent any more.
  await we.decrypt(await they.encrypt('answer'))
  expect((await we.encrypt('three')).type).not.toBe(PREKEY_TYPE)
})

test('a rejected message leaves the session record unchanged', async () => {
  const [we, they] = [ourParty(), theirParty()]
  await they.begin(we.publishKeys())
  const first = await they.encrypt('first')
  // Flips the lowest bit of one byte at three places, each in a copy, because `sent` itself must
  // still decrypt afterwards.
  const forgeries = (sent: Sent) =>
    [20, 50, sent.body.length - 7].map(position => {
      const body = Buffer.from(sent.body)
      body[position]! ^= 1
      return { ...sent, body }
    })

  for (const forged of forgeries(first)) await expect(we.decrypt(forged)).rejects.toThrow()
  expect(we.stored).toBeUndefined()
  // The one-time pre-key must have outlived the failed attempts, or this message could no longer
  // open its session.
  expect(await we.decrypt(first)).toBe('first')
  await they.decrypt(await we.encrypt('answer'))

  const before = we.stored
  const stranger = theirParty()
  await stranger.begin(we.publishKeys())
  const next = await they.encrypt('next')
  for (const forged of [...forgeries(next), ...forgeries(await stranger.encrypt('I am your peer'))]) {
    // Turns a successful read into `undefined`, which fails the next check, and keeps the error so
    // that its message can be checked too.
    const failure = await we.decrypt(forged).then(
      () => undefined,
      (error: Error) => error,
    )
    expect(failure).toBeInstanceOf(Error)
    expect(failure!.message).not.toBe(KEY_IS_GONE)
  }
  // `toBe` compares references, so storing even an equal record again would fail here.
  expect(we.stored).toBe(before)
  expect(await we.decrypt(next)).toBe('next')
})

test('a pre-key message with a one-time key that is gone fails, unless its session is known', async () => {
  const [we, they, other] = [ourParty(), theirParty(), theirParty()]
  const keys = we.publishKeys()
  await they.begin(keys)
  // Both parties use the same bundle and so the same one-time pre-key, which the first message
  // read will remove.
  await other.begin(keys)
  const [first, second] = [await they.encrypt('first'), await they.encrypt('second')]
  await we.decrypt(first)
  await expect(we.decrypt(await other.encrypt('hello'))).rejects.toThrow('Invalid pre-key id')
  // It names the removed key too, but its base key leads to the session that `first` opened.
  expect(await we.decrypt(second)).toBe('second')
})

const { Fp } = ed25519.Point

// A key is a type byte and 32 bytes of u coordinate, lowest byte first, so `key[32]` holds the top
// bit. The last two changes yield the same shared secret, so the message is matched to its
// session, where its key is gone.
test.each<[string, (key: Buffer) => Uint8Array, string]>([
  ['no type byte', key => key.subarray(1), 'Invalid public key'],
  ['top bit set', key => Buffer.from(key).fill(key[32]! | 0x80, 32), KEY_IS_GONE],
  // 1/u is the point plus the one of order 2
  [
    'low-order point added',
    key => generateSignalPubKey(Fp.toBytes(Fp.inv(Fp.fromBytes(key.subarray(1))))),
    KEY_IS_GONE,
  ],
])('a pre-key message cannot be replayed with an altered base key: %s', async (_, changeKey, failure) => {
  const [we, they] = [ourParty(), theirParty()]
  // Without a one-time pre-key nothing is used up, so only the base key tells a replay from a new
  // session.
  await they.begin(we.publishKeys(false))
  const sent = await they.encrypt('once')
  await we.decrypt(sent)
  const before = we.stored

  const message = readPreKeyMessage(sent.body)
  const body = writePreKeyMessage({ ...message, baseKey: changeKey(Buffer.from(message.baseKey)) })
  await expect(we.decrypt({ ...sent, body })).rejects.toThrow(failure)
  expect(we.stored).toBe(before)
})

test('a counter far ahead is refused, one within reach is not', async () => {
  const [we, they] = [ourParty(), theirParty()]
  await they.begin(we.publishKeys())
  await we.decrypt(await they.encrypt('first'))
  for (let lost = 0; lost < 2000; lost++) await they.encrypt('lost')
  // After 2000 lost messages, `within` skips 2000 and `beyond` 2001, one over the limit. Once
  // `within` is read, `beyond` is simply the next.
  const [within, beyond] = [await they.encrypt('within'), await they.encrypt('beyond')]
  await expect(we.decrypt(beyond)).rejects.toThrow('Over 2000 messages into the future')
  expect(await we.decrypt(within)).toBe('within')
  expect(await we.decrypt(beyond)).toBe('beyond')
})

test('a record keeps the last 20 closed sessions for late messages', async () => {
  const [we, they] = [ourParty(), theirParty()]
  const late: Sent[] = []
  for (let session = 0; session < 30; session++) {
    await they.begin(we.publishKeys())
    await we.decrypt(await they.encrypt('hello'))
    await they.decrypt(await we.encrypt('answer'))
    await we.decrypt(await they.encrypt('in time'))
    late.push(await they.encrypt(`late ${session}`))
  }
  const { closed } = we.record()
  // Session 29 is open, and sessions 9 to 28 are the 20 closed ones, so `late 10` is still within
  // reach.
  expect(closed).toHaveLength(20)
  expect(await we.decrypt(late[10]!)).toBe('late 10')
  expect(await we.decrypt(late[29]!)).toBe('late 29')
  await expect(we.decrypt(late[10]!)).rejects.toThrow(KEY_IS_GONE)
})

test('a session from a new identity key drops the sessions of the old one', async () => {
  const [we, they, theyAgain] = [ourParty(), theirParty(), theirParty()]
  await they.begin(we.publishKeys())
  await we.decrypt(await they.encrypt('hello'))
  const keys = theyAgain.publishKeys()
  await theyAgain.begin(we.publishKeys())
  await we.decrypt(await theyAgain.encrypt('hello from a new phone'))
  const record = we.record()
  expect(record.open).toMatchObject({ identityKey: keys.identityKey, registrationId: keys.registrationId })
  expect(record.closed).toEqual([])
})

test('keys with a wrong signature begin no session', async () => {
  const we = ourParty()
  const keys = theirParty().publishKeys()
  keys.signedPreKey.publicKey = generateSignalPubKey(Curve.generateKeyPair().public)
  await expect(we.begin(keys)).rejects.toThrow('Invalid signature')
  expect(we.stored).toBeUndefined()
  await expect(we.encrypt('hello')).rejects.toThrow('No session record')
})

test('merged records keep the newer session open, and the older one still decrypts', async () => {
  const [we, they] = [ourParty(), theirParty()]
  await they.begin(we.publishKeys())
  await we.decrypt(await they.encrypt('under the old address'))
  const late = await they.encrypt('late')
  const older = we.record()
  // Starting from nothing gives a separate record with a session of its own, as under a second
  // address.
  we.stored = undefined
  await we.begin(they.publishKeys())
  const newer = we.record()

  expect(mergeRecords({ closed: [] }, older)).toEqual(older)
  const joined = mergeRecords(newer, older)
  expect(joined.open).toEqual(newer.open)
  // Merging the same record again must not add its sessions twice.
  expect(mergeRecords(joined, older)).toEqual(joined)
  we.stored = serializeRecord(joined)
  expect(await we.decrypt(late)).toBe('late')
})

test('deserialising a corrupt record throws', async () => {
  const we = ourParty()
  await we.begin(theirParty().publishKeys())
  const row = we.stored!
  for (const broken of [row.subarray(0, -1), row.subarray(1), Buffer.alloc(0)]) {
    expect(() => deserializeRecord(broken)).toThrow()
  }
})
