import { expect, test } from 'vitest'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import { logger, scriptedCore } from '../test-core'
import { readMessages, sendReceipt, sendReceipts } from './receipts'
import type { SendingState } from './state'

const GUEST = '200@s.whatsapp.net'
const GROUP = '300@g.us'

/** The receipts that go out, each with the ids it is for. */
async function receiptsOf(send: (sending: SendingState) => Promise<void>, readreceipts = 'all') {
  const core = scriptedCore()
  const inner = Object.assign(core, { fetchPrivacySettings: async () => ({ readreceipts }) })
  await send({ inner, config: { logger } } as never)
  return core.sent.map(receipt => {
    const { id, t, ...attrs } = receipt.attrs
    const others = getBinaryNodeChildren(getBinaryNodeChild(receipt, 'list'), 'item')
    return { ids: [id, ...others.map(item => item.attrs.id)], hasTime: !!t, ...attrs }
  })
}

const keys = [
  { remoteJid: GUEST, id: '1' },
  { remoteJid: GROUP, participant: GUEST, id: '2' },
  { remoteJid: GUEST, id: '3', fromMe: true },
  { remoteJid: GUEST, id: '4' },
]

test('sends one read receipt per chat, of type "read-self" if read receipts are turned off', async () => {
  const read = (type: string) => [
    { ids: ['1', '4'], hasTime: true, to: GUEST, participant: undefined, type },
    { ids: ['2'], hasTime: true, to: GROUP, participant: GUEST, type },
  ]
  expect(await receiptsOf(sending => readMessages(sending, keys))).toEqual(read('read'))
  expect(await receiptsOf(sending => readMessages(sending, keys), 'none')).toEqual(read('read-self'))
})

test("a receipt for a message from another of the host's devices goes to that device, or to the group it was sent in", async () => {
  const own = '100:2@s.whatsapp.net'
  const confirm = (chat: string) => receiptsOf(sending => sendReceipt(sending, chat, own, ['1'], 'sender'))
  expect(await confirm(GUEST)).toMatchObject([{ to: own, recipient: GUEST, type: 'sender' }])
  expect(await confirm(GROUP)).toMatchObject([{ to: GROUP, participant: own, type: 'sender' }])
  for (const ids of [[], undefined]) {
    await expect(receiptsOf(sending => sendReceipt(sending, GUEST, undefined, ids))).rejects.toThrow('missing ids')
  }
  expect(await receiptsOf(sending => sendReceipts(sending, [keys[2]!]))).toEqual([])
})
