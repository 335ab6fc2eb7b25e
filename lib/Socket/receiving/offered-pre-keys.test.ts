import { afterEach, beforeEach, expect, test } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { type Account, type Service, startService } from '../../../dev/service'
import { keysIn } from '../../../dev/service/retry-receipts'
import type { SimulatedDevice } from '../../../dev/service/simulated-device'
import type { BinaryNode } from '../../WABinary/types'
import type { WASocket } from '../index'
import { linkHost } from '../sending/test-host'

let service: Service
let host: Account
let guest: Account
let socket: WASocket

beforeEach(async () => {
  service = await startService()
  host = service.addAccount({ phone: '4917000001' })
  guest = service.addAccount({ phone: '4917000002' })
  socket = await (await linkHost(service, host))({ retryRequestDelayMs: 0 })
})
afterEach(async () => {
  await socket.end()
  await service.stop()
})

const arrive = (id: string, from: string, enc: BinaryNode) =>
  service.connection!.send({ tag: 'message', attrs: { id, from }, content: [enc] })

/** Makes each message fail decryption twice. Returns the key bundles in the resulting retry receipts. */
async function failTwice(from: string, ids: string[]) {
  const [receipts, acks] = [service.received('receipt').length, service.received('ack').length]
  for (const id of [...ids, ...ids]) arrive(id, from, { tag: 'enc', attrs: { type: 'msg' }, content: Buffer.of(0) })
  await service.untilReceived('ack', acks + 2 * ids.length)
  return service
    .received('receipt')
    .slice(receipts)
    .flatMap(receipt => keysIn(receipt!) ?? [])
}

test('repeated retry receipts offer a device the same pre-key, and another device a different one', async () => {
  const { nextPreKeyId: first } = socket.authState.creds
  const offers = [...(await failTwice(guest.pn, ['A', 'B', 'C'])), ...(await failTwice('666@s.whatsapp.net', ['D']))]
  expect(offers.map(({ preKey }) => preKey?.id)).toEqual([first, first, first, first + 1])
  expect(socket.authState.creds.nextPreKeyId).toBe(first + 2)
})

test('messages of several new sessions from one offered pre-key are decrypted, and the pre-key is deleted', async () => {
  const texts: unknown[] = []
  socket.ev.on('messages.upsert', ({ messages }) => texts.push(...messages.flatMap(m => m.message?.conversation ?? [])))
  const ids = ['A', 'B', 'C']
  const offers = await failTwice(guest.pn, ids)
  const phone = guest.devices.get(0) as SimulatedDevice
  for (const [at, id] of ids.entries()) {
    arrive(id, guest.pn, await phone.encrypt({ conversation: id }, service.connection!.device!, offers[at]))
  }
  await eventually(() => expect(texts).toEqual(ids))

  const used = offers[0]!.preKey!.id
  expect((await socket.authState.keys.get('pre-key', [`${used}`]))[used]).toBeFalsy()
  const [next] = await failTwice(guest.pn, ['D'])
  expect(next?.preKey?.id).toBeGreaterThan(used)
})
