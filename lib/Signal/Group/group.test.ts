/*
 * Tests sender keys from distribution to decryption, with an in-memory store for each simulated
 * device. A sender's `distribute` must come before its `encrypt`, because it creates the key, and
 * a reader must `learn` the distribution before it can decrypt. Records pass through their stored
 * JSON form between operations, so the tests cover serialization too.
 */
import { expect, test } from 'vitest'
import { createSenderKeys } from '../../../dev/service/sender-keys'
import {
  GroupCipher,
  GroupSessionBuilder,
  SenderChainKey,
  SenderKeyDistributionMessage,
  SenderKeyMessage,
  SenderKeyName,
  SenderKeyRecord,
  type SenderKeyStore,
} from '.'

const GROUP = '120363@g.us'
/**
 * All devices file keys under this one name, so a reader that learns from two senders holds both
 * keys in one record.
 */
const name = new SenderKeyName(GROUP, { name: '777_1', deviceId: 3 })
const text = (bytes: Uint8Array) => Buffer.from(bytes).toString()

/** One device's view of the sender's key. */
function member() {
  const rows = new Map<string, Uint8Array>()
  const store: SenderKeyStore = {
    async loadSenderKey(name) {
      const row = rows.get(String(name))
      // An unknown name gives an empty record, not undefined, so a missing key shows up as a
      // missing session.
      return row ? SenderKeyRecord.deserialize(row) : new SenderKeyRecord()
    },
    async storeSenderKey(name, record) {
      // Each store writes a new Buffer, so a row that is still the same object proves that nothing
      // was stored.
      rows.set(String(name), Buffer.from(JSON.stringify(record.serialize())))
    },
  }
  const cipher = new GroupCipher(store, name)
  const builder = new GroupSessionBuilder(store)
  return {
    rows,
    distribute: async () => (await builder.create(name)).serialize(),
    learn: (distribution: Uint8Array) => builder.process(name, new SenderKeyDistributionMessage(distribution)),
    encrypt: (plaintext: string) => cipher.encrypt(Buffer.from(plaintext)),
    decrypt: async (message: Uint8Array) => text(await cipher.decrypt(message)),
    async encryptMany(count: number) {
      const messages: Uint8Array[] = []
      // The length is read before the push, so a fresh sender's message at index 3 says "message
      // 3" and has iteration 3.
      while (messages.length < count) messages.push(await cipher.encrypt(Buffer.from(`message ${messages.length}`)))
      return messages
    },
  }
}

async function senderAndReader() {
  const [sender, reader] = [member(), member()]
  // Distributed before anything is encrypted, so the reader's chain starts at iteration 0.
  await reader.learn(await sender.distribute())
  return { sender, reader }
}

test('a chain gives the known keys', () => {
  // The seed is the bytes 0 to 31. Fixed results catch a change in the derivation that a round
  // trip would miss, since both ends would change alike.
  const first = new SenderChainKey(0, Buffer.from(Array.from({ length: 32 }, (_, index) => index)))
  const messageKey = first.getSenderMessageKey()
  expect(messageKey.getIv().toString('hex')).toBe('ed1f5e26325b1399f6a34c76e47ff047')
  expect(messageKey.getCipherKey().toString('hex')).toBe(
    'd89f10a08215e845ceb4df3fc59c052ad09e01cd499650025ff83df48ed656e6',
  )
})

test('an independent sender-key implementation decrypts our messages, and we decrypt its', async () => {
  const [we, they] = [member(), createSenderKeys()]
  for (const message of ['first', 'second']) {
    // In the second round our chain has moved on, so the same key is distributed at iteration 1.
    they.learn(GROUP, 'we', await we.distribute())
    expect(text(they.open(GROUP, 'we', await we.encrypt(message)))).toBe(message)
  }

  const reader = member()
  const { message, distribution } = they.seal(GROUP, Buffer.from('their first'))
  await reader.learn(distribution)
  expect(await reader.decrypt(message)).toBe('their first')
  // The second distribution is not passed on: the reader has to continue from its stored chain.
  expect(await reader.decrypt(they.seal(GROUP, Buffer.from('their second')).message)).toBe('their second')
})

test('messages decrypt once, in any order', async () => {
  const { sender, reader } = await senderAndReader()
  const messages = await sender.encryptMany(7)
  // Message 5 comes first, so keys 0 to 4 are kept and the chain moves to 6. Message 6 then uses
  // the chain itself, and the others use up kept keys.
  for (const index of [5, 3, 0, 6, 1, 4, 2]) {
    expect(await reader.decrypt(messages[index]!)).toBe(`message ${index}`)
    await expect(reader.decrypt(messages[index]!)).rejects.toThrow('Received message with old counter: ')
  }
  await expect(reader.decrypt(messages[3]!)).rejects.toThrow('Received message with old counter: 7, 3')
})

test('a message over 2000 ahead is refused, and up to 2000 skipped message keys are kept', async () => {
  const { sender, reader } = await senderAndReader()
  const messages = await sender.encryptMany(2004)
  // 2001 - 0 exceeds the limit of 2000. The refusal comes before the chain moves, so the next line
  // still starts from iteration 0.
  await expect(reader.decrypt(messages[2001]!)).rejects.toThrow('Over 2000 messages into the future!')
  expect(await reader.decrypt(messages[2000]!)).toBe('message 2000')
  // Message 2000 left keys 0 to 1999. This one adds 2001 and 2002, making 2002 keys, so trimming
  // drops 0 and 1, and key 2 is the oldest left.
  expect(await reader.decrypt(messages[2003]!)).toBe('message 2003')
  await expect(reader.decrypt(messages[1]!)).rejects.toThrow('old counter: 2004, 1')
  expect(await reader.decrypt(messages[2]!)).toBe('message 2')
})

test("a sender's keys share a limit of 2000 skipped message keys, and the oldest are dropped", async () => {
  const reader = member()
  const skip = async (count: number) => {
    const sender = member()
    await reader.learn(await sender.distribute())
    const messages = await sender.encryptMany(count + 1)
    await reader.decrypt(messages[count]!)
    return messages
  }
  // The two senders leave 3 + 1998 = 2001 skipped keys, one too many. The older sender's key 0
  // goes, while its key 1 and the newer sender's key 0 stay.
  const [older, newer] = [await skip(3), await skip(1998)]
  await expect(reader.decrypt(older[0]!)).rejects.toThrow('old counter')
  expect([await reader.decrypt(older[1]!), await reader.decrypt(newer[0]!)]).toEqual(['message 1', 'message 0'])
})

test('a rejected message leaves the sender-key record unchanged', async () => {
  const { sender, reader } = await senderAndReader()
  const [message, stranger] = [await sender.encrypt('hello'), member()]
  const before = reader.rows.get(String(name))

  await expect(reader.decrypt(message.subarray(0, 10))).rejects.toThrow('Invalid signature!')
  // Flips one bit at the start, in the middle and in the signature, which ends the message. Each
  // round alters a copy, because the intact message is decrypted at the end.
  for (const position of [0, 20, message.length - 1]) {
    const forged = Buffer.from(message)
    forged[position]! ^= 1
    await expect(reader.decrypt(forged)).rejects.toThrow('Invalid signature!')
  }
  // Creates the stranger's key, without which `encrypt` would throw. The reader never learns it.
  await stranger.distribute()
  await expect(reader.decrypt(await stranger.encrypt('hello'))).rejects.toThrow('No session found to decrypt message')

  const state = SenderKeyRecord.deserialize(sender.rows.get(String(name))!).getSenderKeyState()!
  // Signed with the sender's real key, so the signature check passes and decryption itself fails.
  // By then the loaded record has ratcheted past iteration 1, but the error comes before it is
  // stored.
  const broken = SenderKeyMessage.create(state.getKeyId(), 1, Buffer.of(1), state.getSigningKeyPrivate())
  await expect(reader.decrypt(broken.serialize())).rejects.toThrow('InvalidMessageException')

  // Compares identity, not content: even storing an equal record would fail here.
  expect(reader.rows.get(String(name))).toBe(before)
  expect(await reader.decrypt(message)).toBe('hello')
})

test('a sender key reloaded from the store continues at the same iteration', async () => {
  const { sender } = await senderAndReader()
  await sender.encrypt('first')
  const row = sender.rows.get(String(name))!
  const encrypt = async () => {
    const { serialized, signature } = new SenderKeyMessage(await sender.encrypt('second'))
    // Signatures differ each time
    return serialized.subarray(0, -signature.length)
  }
  const next = await encrypt()
  // Puts back the row from before "second", after a pass through deserialize and serialize.
  // Encrypting again must then repeat iteration 1 with the same key.
  sender.rows.set(String(name), Buffer.from(JSON.stringify(SenderKeyRecord.deserialize(row).serialize())))
  expect(await encrypt()).toEqual(next)
})

test('a sender-key record is stored as a JSON array, and older byte formats are still read', () => {
  const record = new SenderKeyRecord()
  record.addSenderKeyState(5, 2, Buffer.of(1, 2), Buffer.of(3))
  const row = JSON.stringify(record.serialize())
  expect(row).toBe(
    '[{"senderKeyId":5,"senderChainKey":{"iteration":2,"seed":{"type":"Buffer","data":[1,2]}},' +
      '"senderSigningKey":{"public":{"type":"Buffer","data":[3]},"private":{"type":"Buffer","data":[]}},' +
      '"senderMessageKeys":[]}]',
  )
  // The same record with bytes as base64 ("AQI=" is 1, 2), as an object keyed by index, and as an
  // empty object, and with the list of message keys left out.
  const olderForms = row
    .replace('{"type":"Buffer","data":[1,2]}', '{"type":"Buffer","data":"AQI="}')
    .replace('{"type":"Buffer","data":[3]}', '{"0":3}')
    .replace('{"type":"Buffer","data":[]}', '{}')
    .replace(',"senderMessageKeys":[]', '')
  for (const stored of [row, olderForms]) expect(SenderKeyRecord.deserialize(Buffer.from(stored))).toEqual(record)
  expect(SenderKeyRecord.deserialize(Buffer.from('null')).isEmpty()).toBe(true)
  expect(() => SenderKeyRecord.deserialize(Buffer.from('{}'))).toThrow()
})

test('a record holds the latest five sender keys, and of two with the same id it returns the older', () => {
  const record = new SenderKeyRecord()
  const key = Buffer.alloc(32)
  // The index serves as the iteration, so the two keys with id 4 have iterations 3 and 4. The
  // sixth key pushes out id 1, and looking up id 4 finds iteration 3.
  for (const [iteration, keyId] of [1, 2, 3, 4, 4, 5].entries()) record.addSenderKeyState(keyId, iteration, key, key)
  expect(record.serialize().map(({ senderKeyId }) => senderKeyId)).toEqual([2, 3, 4, 4, 5])
  expect(record.getSenderKeyState(4)!.getSenderChainKey().getIteration()).toBe(3)
  expect(record.getSenderKeyState()!.getKeyId()).toBe(5)
  expect(record.getSenderKeyState(1)).toBeUndefined()
})
