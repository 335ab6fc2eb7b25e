import { expect, test } from 'vitest'
import { makeTestDevice } from './test-device'

const group = '120363000000000000@g.us'
const meId = '555:3@lid'

test('messages encrypted at the same time are each read once by a member who got the key with the first', async () => {
  const [host, member] = [makeTestDevice({ delayMs: 2 }), makeTestDevice({ delayMs: 2 })]
  expect(await host.repository.hasSenderKey({ group, meId })).toBe(false)
  const texts = Array.from({ length: 50 }, (_, index) => `message ${index}`)
  const sent = await Promise.all(
    texts.map(text =>
      host.keys.transaction(() => host.repository.encryptGroupMessage({ group, meId, data: Buffer.from(text) }), text),
    ),
  )
  expect(await host.repository.hasSenderKey({ group, meId })).toBe(true)

  const item = { groupId: group, axolotlSenderKeyDistributionMessage: sent[0]!.senderKeyDistributionMessage }
  await member.repository.processSenderKeyDistributionMessage({ item, authorJid: meId })
  const read = async (authorJid: string, msg: Uint8Array) =>
    Buffer.from(await member.repository.decryptGroupMessage({ group, authorJid, msg })).toString()
  const twice = await Promise.allSettled([...sent, ...sent].map(({ ciphertext }) => read(meId, ciphertext)))
  expect(twice.flatMap(outcome => (outcome.status === 'fulfilled' ? [outcome.value] : []))).toEqual(texts)
  await expect(read('555:3@s.whatsapp.net', sent[0]!.ciphertext)).rejects.toThrow('No session found')
})

test.each([
  [undefined, 'Group ID is required'],
  ['555@s.whatsapp.net', 'Invalid group ID'],
  [`${'1'.repeat(60)}@g.us`, 'Invalid group ID'],
  [group, 'without a key'],
])('a sender key for %s is refused', async (groupId, reason) => {
  const { repository, rows } = makeTestDevice()
  const refused = repository.processSenderKeyDistributionMessage({ item: { groupId }, authorJid: meId })
  await expect(refused).rejects.toThrow(reason)
  expect(rows.size).toBe(0)
})
