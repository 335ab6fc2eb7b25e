/*
 * Checks the group half of the repository on test devices. The first test sends 50 messages at
 * once and has a member read each of them twice at once, which the row lock on the sender key must
 * put in order. The other feeds in bad key distributions and expects each to be refused before
 * anything is stored.
 */
import { expect, test } from 'vitest'
import { SenderKeyDistributionMessage } from './Group'
import { makeTestDevice } from './test-device'

const group = '120363000000000000@g.us'
const meId = '555:3@lid'

test('messages encrypted at the same time are each read once by a member who got the key with the first', async () => {
  // The delay lets calls overlap in the key store; without a row lock two could load the same
  // chain key.
  const [host, member] = [makeTestDevice({ delayMs: 2 }), makeTestDevice({ delayMs: 2 })]
  expect(await host.repository.hasSenderKey({ group, meId })).toBe(false)
  const texts = Array.from({ length: 50 }, (_, index) => `message ${index}`)
  const sent = await Promise.all(
    texts.map(text =>
      host.keys.transaction(() => host.repository.encryptGroupMessage({ group, meId, data: Buffer.from(text) }), text),
    ),
  )
  expect(await host.repository.hasSenderKey({ group, meId })).toBe(true)

  // The first distribution was made before its message was encrypted, so it opens that message and
  // the later ones.
  const item = { groupId: group, axolotlSenderKeyDistributionMessage: sent[0]!.senderKeyDistributionMessage }
  await member.repository.processSenderKeyDistributionMessage({ item, authorJid: meId })
  const read = async (authorJid: string, msg: Uint8Array) =>
    Buffer.from(await member.repository.decryptGroupMessage({ group, authorJid, msg })).toString()
  // Of the 100 reads 50 succeed, in sending order: a second read of the same message must fail.
  const twice = await Promise.allSettled([...sent, ...sent].map(({ ciphertext }) => read(meId, ciphertext)))
  expect(twice.flatMap(outcome => (outcome.status === 'fulfilled' ? [outcome.value] : []))).toEqual(texts)
  // `protocolAddressOf` appends the domain for a LID, so the PN names another row, which is empty.
  await expect(read('555:3@s.whatsapp.net', sent[0]!.ciphertext)).rejects.toThrow('No session found')
})

const distribution = (chainKeyLength: number, signingKeyLength: number) =>
  SenderKeyDistributionMessage.create(1, 0, Buffer.alloc(chainKeyLength), Buffer.alloc(signingKeyLength, 5)).serialize()

// The long id has 60 + 5 = 65 characters, one over the limit.
test.each([
  ['no group', undefined, distribution(32, 33), 'Group ID is required'],
  ['a person for a group', '555@s.whatsapp.net', distribution(32, 33), 'Invalid group ID'],
  ['a long group id', `${'1'.repeat(60)}@g.us`, distribution(32, 33), 'Invalid group ID'],
  ['no content', group, undefined, 'without a key'],
  ['no keys', group, Buffer.of(0x33), 'Invalid key length'],
  ['a long chain key', group, distribution(33, 33), 'Invalid key length'],
  ['a long signing key', group, distribution(32, 34), 'Invalid key length'],
])('a distribution with %s is refused', async (_, groupId, axolotlSenderKeyDistributionMessage, reason) => {
  const { repository, rows } = makeTestDevice()
  const item = { groupId, axolotlSenderKeyDistributionMessage }
  await expect(repository.processSenderKeyDistributionMessage({ item, authorJid: meId })).rejects.toThrow(reason)
  expect(rows.size).toBe(0)
})
