import { expect, it } from 'vitest'
import { proto } from '../../../ZIZidur'
import { decodeHistory } from './history-decoding'

const message = (id: string) => ({ message: { key: { id } }, msgOrderId: 7 })

it('decodes a history record by record to the same result as in one go, and skips broken records', async () => {
  const before = proto.Conversation.encode({ id: '1@lid', messages: [message('a')] }).finish()
  const after = proto.Conversation.encode({ id: '1@lid', messages: [message('b')], tcToken: Buffer.of(1) }).finish()
  const history = (...conversations: Uint8Array[]) =>
    Buffer.concat([
      proto.HistorySync.encode({ progress: 5 }).finish(),
      ...conversations.flatMap(conversation => [Buffer.of(0x12, conversation.length), conversation]),
      proto.HistorySync.encode({ pushnames: [{ id: '2@lid' }] }).finish(),
    ])

  const whole = history(Buffer.concat([before, after]), after)
  const decoded = proto.HistorySync.decode(whole)
  expect(decoded).toMatchObject({ progress: 5, conversations: [{ messages: [{}, {}] }, {}], pushnames: [{}] })
  expect(await decodeHistory(whole)).toEqual(decoded)

  const brokenMessage = Buffer.of(0x12, 1, 0xff)
  const broken = history(Buffer.concat([before, brokenMessage, after]), Buffer.of(0xff), after)
  expect(await decodeHistory(broken)).toEqual(decoded)
  await expect(decodeHistory(whole.subarray(0, -1))).rejects.toThrow()
})
