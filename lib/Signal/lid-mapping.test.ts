/*
 * Exercises the LID-PN mapping over a plain map of rows, with mocked `get` and `set` beneath the
 * transaction layer. `setUp` builds one mapping plus `restart`, which makes another over the same
 * rows with an empty cache. A value found after `restart` therefore comes from the rows or the
 * service, not from memory. The call counts of the mocks show which of the three answered.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { pino } from 'pino'
import { expect, test, vi } from 'vitest'
import type { SignalDataSet } from '../Types/auth'
import type { LIDMapping } from '../Types/events'
import { addTransactionCapability } from '../Utils/keys/key-store'
import { LIDMappingStore } from './lid-mapping'

const logger = pino({ level: 'silent' })

function setUp(answers: LIDMapping[] = []) {
  const rows = new Map<string, string | null>()
  const store = {
    get: vi.fn(async (_type: string, ids: string[]) => {
      // The pause keeps a read pending long enough for concurrent look-ups to overlap.
      await sleep(1)
      // An id without a row comes back with the value undefined, which the mapping has to treat as
      // unknown.
      return Object.fromEntries(ids.map(id => [id, rows.get(id) as never]))
    }),
    set: vi.fn(async (data: SignalDataSet) => {
      for (const [id, value] of Object.entries(data['lid-mapping'] ?? {})) rows.set(id, value)
    }),
  }
  // With one commit attempt a rejected `set` reaches the caller; a second attempt would succeed,
  // since the failures below happen once.
  const keys = addTransactionCapability(store, logger, { maxCommitRetries: 1 })
  const askService = vi.fn(async () => answers)
  const restart = () => new LIDMappingStore(keys, logger, askService)
  return { rows, store, keys, askService, restart, mapping: restart() }
}

test('a stored pair serves all devices in both directions, from memory and after a restart', async () => {
  const { store, restart, mapping } = setUp()
  // Only the middle pair is stored. It is swapped and names device 4, so it is turned round into
  // PN user 123 and LID user 777. The group JID and the hosted LID are refused.
  await mapping.storeLIDPNMappings([
    { lid: '777@lid', pn: '1-2@g.us' },
    { lid: '123:4@s.whatsapp.net', pn: '777:4@lid' },
    { lid: '888@hosted.lid', pn: '456@s.whatsapp.net' },
  ])
  // The first pass is answered from the cache, the second from the rows.
  for (const known of [mapping, restart()]) {
    const pns = ['123@s.whatsapp.net', '123:5@s.whatsapp.net', '123:99@hosted', '777@lid']
    expect(await known.getLIDsForPNs(pns)).toEqual([
      { pn: pns[0], lid: '777@lid' },
      { pn: pns[1], lid: '777:5@lid' },
      { pn: pns[2], lid: '777:99@hosted.lid' },
    ])
    expect(await known.getPNForLID('777@lid')).toBe('123:0@s.whatsapp.net')
    expect(await known.getPNForLID('777:99@hosted.lid')).toBe('123:99@hosted')
    // 888 was refused above and the other JID is no LID, so nothing is found, and the result is
    // null instead of an empty list.
    expect(await known.getPNsForLIDs(['888@lid', '123@s.whatsapp.net'])).toBeNull()
    await known.storeLIDPNMappings([{ lid: '777@lid', pn: '123@s.whatsapp.net' }])
  }
  expect(store.set).toHaveBeenCalledTimes(1)
})

test("looking up a user's old LID does not replace their new one", async () => {
  const { mapping, restart } = setUp()
  for (const lid of ['1@lid', '2@lid']) await mapping.storeLIDPNMappings([{ lid, pn: '123@s.whatsapp.net' }])
  const known = restart()
  // The order matters: if this look-up also cached 123 as belonging to LID 1, the next line would
  // get the old LID.
  expect(await known.getPNForLID('1@lid')).toBe('123:0@s.whatsapp.net')
  expect(await known.getLIDForPN('123@s.whatsapp.net')).toBe('2@lid')
})

test('unknown phone numbers are looked up in one request, and the reply is stored', async () => {
  const { rows, store, askService, mapping } = setUp([
    { pn: '123@s.whatsapp.net', lid: '777@lid' },
    { pn: '999@s.whatsapp.net', lid: '998@lid' },
  ])
  const pns = ['123@s.whatsapp.net', '123:99@hosted', '456@s.whatsapp.net']
  // The second list is reversed and has duplicates, yet it shares the first look-up, because the
  // key is made of the sorted distinct JIDs.
  const answers = await Promise.all([mapping.getLIDsForPNs(pns), mapping.getLIDsForPNs([...pns, ...pns].reverse())])
  expect(answers[0]).toEqual([
    { pn: pns[0], lid: '777@lid' },
    { pn: pns[1], lid: '777:99@hosted.lid' },
  ])
  expect(answers[1]).toEqual(answers[0])
  // Devices 0 and 99 of 123 are one user, so the service is asked about two users, without device
  // numbers.
  expect(askService.mock.calls).toEqual([[['123@s.whatsapp.net', '456@s.whatsapp.net']]])
  // One read covers the users asked about, another the users in the reply before they are stored.
  expect(store.get.mock.calls.length).toBeLessThanOrEqual(2)
  expect(rows.get('998_reverse')).toBe('999')
  expect(await mapping.knownLIDForPN('456@s.whatsapp.net')).toBeNull()
  expect(askService).toHaveBeenCalledTimes(1)
})

test('device 99 maps to the hosted servers, even when asked for on the user server', async () => {
  const { mapping } = setUp([{ pn: '123@s.whatsapp.net', lid: '777@lid' }])
  const [pn, lid] = ['123:99@s.whatsapp.net', '777:99@hosted.lid']
  // The returned PN names the hosted server because this user was unknown until now; for a known
  // user the JID comes back as it was asked.
  expect(await mapping.getLIDsForPNs([pn])).toEqual([{ pn: '123:99@hosted', lid }])
  expect(await mapping.getLIDForPN(pn)).toBe(lid)
})

test('a mapping of which only one direction could be stored is completed the next time', async () => {
  const { rows, store, mapping, restart } = setUp()
  const pair = { lid: '777@lid', pn: '123@s.whatsapp.net' }
  // Writes the PN's row, leaves out the reverse one and then fails.
  store.set.mockImplementationOnce(async data => {
    const { '777_reverse': failed, ...stored } = data['lid-mapping'] ?? {}
    for (const [id, value] of Object.entries(stored)) rows.set(id, value)
    if (failed) throw new Error('disk full')
  })
  await expect(mapping.storeLIDPNMappings([pair])).rejects.toThrow('disk full')

  // The empty cache makes the mapping read the half pair: 123 already leads to 777, but the
  // missing reverse row still marks the pair as changed.
  const known = restart()
  await known.storeLIDPNMappings([pair])
  expect(await known.getPNForLID(pair.lid)).toBe('123:0@s.whatsapp.net')
})

test('a mapping is cached only if storing it succeeds, and outlasts the rollback of a transaction', async () => {
  const { store, keys, mapping } = setUp()
  const pair = { lid: '777@lid', pn: '123@s.whatsapp.net' }
  store.set.mockRejectedValueOnce(new Error('disk full'))
  await expect(mapping.storeLIDPNMappings([pair])).rejects.toThrow('disk full')
  expect(await mapping.knownLIDForPN(pair.pn)).toBeNull()

  const send = keys.transaction(async () => {
    await mapping.storeLIDPNMappings([pair])
    throw new Error('send failed')
  }, 'send')
  await expect(send).rejects.toThrow('send failed')
  // Empties the caches, so the LID below must come from the row that was written before the
  // transaction failed.
  mapping.close()
  expect(await mapping.getLIDForPN(pair.pn)).toBe(pair.lid)
})
