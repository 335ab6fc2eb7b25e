/*
 * Checks how sessions move from a user's PN rows to the LID rows, and what look-ups, deletions and
 * late messages do around such a move. `hostWithSessions` opens sessions with one guest under the
 * given JIDs, and the tests then compare the names of the host's session rows. The mapping is
 * usually stored only after the sessions, because once it is known, a look-up by PN leads to the
 * LID row.
 */
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { makeTestDevice } from './test-device'

const PN = '123@s.whatsapp.net'
const LID = '777@lid'
const HOST = '555@s.whatsapp.net'
const text = Buffer.from('text')

async function hostWithSessions(...devices: string[]) {
  const [host, guest] = [makeTestDevice(), makeTestDevice()]
  for (const jid of devices) await host.repository.injectE2ESession({ jid, session: await guest.publishKeys() })
  // Row names join the type and the Signal address, as in "session 777_1.0" for device 0 of LID
  // user 777.
  const sessions = () => [...host.rows.keys()].filter(row => row.startsWith('session')).sort()
  const storeMapping = (lid = LID) => host.repository.lidMapping.storeLIDPNMappings([{ lid, pn: PN }])
  return { host, guest, sessions, storeMapping, ...host.repository }
}

test('migration moves the sessions of the given device and of all listed ones, hosted ones included', async () => {
  const { host, sessions, migrateSession } = await hostWithSessions(
    PN,
    '123:2@s.whatsapp.net',
    '123:99@hosted',
    '456@lid',
  )
  // Without a stored device list nothing moves, not even the device that was named.
  expect(await migrateSession('123:2@s.whatsapp.net', LID)).toEqual({ migrated: 0, skipped: 0, total: 0 })
  await host.keys.set({ 'device-list': { 123: ['0', '5', '99'] } })
  // The target has to be a LID, so the opposite direction does nothing.
  expect(await migrateSession(LID, PN)).toEqual({ migrated: 0, skipped: 0, total: 0 })
  // The list gives devices 0, 5 and 99, and the JID adds 2. Device 5 has no session, which leaves
  // three to move.
  expect(await migrateSession('123:2@s.whatsapp.net', LID)).toEqual({ migrated: 3, skipped: 0, total: 3 })
  // Device 99 lands on the hosted LID address, 777_129.99, and the session of the unrelated user
  // 456 is untouched.
  expect(sessions()).toEqual(['session 456_1.0', 'session 777_1.0', 'session 777_1.2', 'session 777_129.99'])
  expect(await migrateSession(PN, LID)).toEqual({ migrated: 0, skipped: 0, total: 0 })
})

test('an open session under the LID stays open, and the moved one still reads what was under way', async () => {
  const { host, guest, storeMapping, sessions, ...repository } = await hostWithSessions(PN, LID)
  const under = async (jid: string) => (await repository.getSessionInfo(jid))?.baseKey
  // Both base keys are read before the mapping exists, while PN and LID still lead to separate
  // rows.
  const [old, current] = [await under(PN), await under(LID)]
  await guest.repository.decryptMessage({ jid: HOST, ...(await repository.encryptMessage({ jid: PN, data: text })) })
  // Written in the PN's session but read only after the move, so it needs the session that is no
  // longer the open one.
  const late = await guest.repository.encryptMessage({ jid: HOST, data: text })

  await host.keys.set({ 'device-list': { 123: ['0'] } })
  await storeMapping()
  expect(await repository.migrateSession(PN, LID)).toMatchObject({ migrated: 1 })
  expect(sessions()).toEqual(['session 777_1.0'])
  // The PN now leads to the LID row, where the session that was open there has stayed open.
  expect(await under(PN)).toEqual(current)
  expect(Buffer.from(await repository.decryptMessage({ jid: LID, ...late }))).toEqual(text)
  // Reading the late message has made the moved session the open one again.
  expect(await under(LID)).toEqual(old)
})

test('the first look-up by PN or LID moves a session to the newly known LID', async () => {
  for (const jid of [PN, LID]) {
    const { storeMapping, sessions, validateSession } = await hostWithSessions(PN)
    await storeMapping()
    expect(await validateSession(jid)).toEqual({ exists: true })
    expect(sessions()).toEqual(['session 777_1.0'])
  }
})

test('encrypting during a LID migration finds the session', async () => {
  const { storeMapping, encryptMessage, validateSession } = await hostWithSessions(PN)
  await storeMapping()
  // Three concurrent encryptions, by either address, each may find the session not yet moved.
  await Promise.all([PN, LID, PN].map(jid => encryptMessage({ jid, data: text })))
  expect(await Promise.all([PN, LID].map(validateSession))).toEqual([{ exists: true }, { exists: true }])
})

test('a session whose user gets a new LID while it waits for the row lock is stored under the new LID', async () => {
  const { host, guest, storeMapping, sessions, injectE2ESession } = await hostWithSessions()
  await storeMapping()
  const session = await guest.publishKeys()
  let stored: Promise<void> | undefined
  // Holding the lock of the old LID's row makes the injection wait after it has chosen that
  // address.
  await host.keys.withRowLock('session', '777_1.0', async () => {
    stored = injectE2ESession({ jid: PN, session })
    // Gives the injection time to work out its address and queue for the lock before the mapping
    // changes.
    await yieldToEventLoop()
    await storeMapping('888@lid')
  })
  // Awaited only after the lock is released: inside the callback, the injection and the lock
  // holder would wait for each other.
  await stored
  expect(sessions()).toEqual(['session 888_1.0'])
})

test('a deleted session is gone under both addresses', async () => {
  for (const jid of [PN, LID]) {
    const { storeMapping, sessions, deleteSession, validateSession } = await hostWithSessions(
      PN,
      LID,
      '123:2@s.whatsapp.net',
    )
    await storeMapping()
    // Naming a JID twice is harmless, and device 2 keeps its session because deletion goes by
    // device.
    await deleteSession([jid, jid])
    expect(sessions()).toEqual(['session 123.2'])
    expect(await validateSession(jid)).toEqual({ exists: false, reason: 'no session' })
    // The invalid second JID fails before any row is deleted, so the session of device 2 survives.
    await expect(deleteSession(['123:2@s.whatsapp.net', '@lid'])).rejects.toThrow('user is empty')
    expect(sessions()).toEqual(['session 123.2'])
  }
})

test("a late message from a replaced phone doesn't bring its identity back", async () => {
  const { host, guest: oldPhone, storeMapping, ...repository } = await hostWithSessions(PN)
  await oldPhone.repository.decryptMessage({ jid: HOST, ...(await repository.encryptMessage({ jid: PN, data: text })) })
  const late = await oldPhone.repository.encryptMessage({ jid: HOST, data: text })
  const newPhone = makeTestDevice()
  // The LID row belongs to the new phone while the PN row still holds the old phone's session.
  await repository.injectE2ESession({ jid: LID, session: await newPhone.publishKeys() })
  await storeMapping()

  await expect(repository.decryptMessage({ jid: PN, ...late })).rejects.toThrow('Bad MAC')
  // Addressed by PN, but it must be encrypted for the new phone, not for the one whose late
  // message just came in.
  const invitation = await repository.encryptMessage({ jid: PN, data: text })
  expect(await newPhone.repository.decryptMessage({ jid: HOST, ...invitation })).toEqual(text)
})

test('a second pre-key message without a one-time pre-key begins no new session after migration to the LID', async () => {
  const { host, guest, storeMapping, sessions, ...repository } = await hostWithSessions()
  // Without a one-time pre-key, reading the first message uses up nothing that would stop the
  // second from beginning a session again.
  await guest.repository.injectE2ESession({ jid: HOST, session: { ...(await host.publishKeys()), preKey: undefined } })
  const write = () => guest.repository.encryptMessage({ jid: HOST, data: text })
  // Both are pre-key messages, since the guest has had no answer from the host yet.
  const [first, second] = [await write(), await write()]
  await repository.decryptMessage({ jid: PN, ...first })
  // The answer moves the guest's side of the session on, so its next messages depend on the host
  // keeping this very session.
  await guest.repository.decryptMessage({ jid: HOST, ...(await repository.encryptMessage({ jid: PN, data: text })) })
  await storeMapping()

  // The repeated set-up must be recognised in the session that moved from the PN to the LID.
  await repository.decryptMessage({ jid: LID, ...second })
  expect(await repository.decryptMessage({ jid: LID, ...(await write()) })).toEqual(text)
  const answer = await repository.encryptMessage({ jid: LID, data: text })
  expect(await guest.repository.decryptMessage({ jid: HOST, ...answer })).toEqual(text)
  expect(sessions()).toEqual(['session 777_1.0'])
})
