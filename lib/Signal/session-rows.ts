import type { LRUCache } from 'lru-cache'
import type { TransactionalKeyStore } from '../Types/auth'
import { addressOf, phoneNumberOf } from './address'
import type { LIDMappingStore } from './lid-mapping'
import { mergeRecords, serializeRecord } from './Session'
import { readRecord, readRow } from './storage'

/**
 * Resolves JIDs to session rows. All sessions with a device are in one row: under its LID if that is known locally,
 * else under its PN, whichever JID the caller passes. Work on a row holds the row's lock.
 */
export interface SessionRows {
  keys: TransactionalKeyStore
  lidMapping: LIDMappingStore
  /** The PN rows already migrated, each with its LID row. They stay empty, since a mapping is never deleted. */
  migratedSessionCache: LRUCache<string, string>
}

export async function sessionRowOf({ lidMapping }: SessionRows, jid: string): Promise<string> {
  const address = addressOf(jid)
  const pn = phoneNumberOf(jid)
  const lid = pn && (await lidMapping.knownLIDForPN(pn))
  return lid ? addressOf(lid) : address
}

/**
 * Runs `work` exactly once, holding the lock on the device's row. A session under the PN is migrated first: a pre-key
 * message that missed it would build the session a second time, and the two copies would diverge.
 */
export async function withSessionRow<T>(rows: SessionRows, jid: string, work: (id: string) => Promise<T>): Promise<T> {
  for (;;) {
    const id = await migrateToLID(rows, jid)
    const outcome = await rows.keys.withRowLock('session', id, async () =>
      // The LID may have become known, or changed, while we waited for the lock.
      (await sessionRowOf(rows, jid)) === id ? { result: await work(id) } : undefined,
    )
    if (outcome) return outcome.result
  }
}

/** Migrates a session that was started before the LID was known to the LID row. Returns the device's current row id. */
export async function migrateToLID(rows: SessionRows, jid: string): Promise<string> {
  const [pn, lid] = await bothRowsOf(rows, jid)
  if (pn && lid && rows.migratedSessionCache.get(pn) !== lid) {
    await moveSession(rows.keys, pn, lid)
    rows.migratedSessionCache.set(pn, lid)
  }
  return lid ?? addressOf(jid)
}

/** The ids of a device's PN row and LID row, as far as they are known. */
export async function bothRowsOf({ lidMapping }: SessionRows, jid: string): Promise<[pn?: string, lid?: string]> {
  const address = addressOf(jid)
  const ownPn = phoneNumberOf(jid)
  const pn = ownPn ?? (await lidMapping.getPNForLID(jid))
  const lid = pn && (await lidMapping.knownLIDForPN(pn))
  if (ownPn) return [address, lid ? addressOf(lid) : undefined]
  // The PN may have been reassigned to another LID since.
  return [pn && lid && addressOf(lid) === address ? addressOf(pn) : undefined, address]
}

/** Merges the PN row into the LID row, whose open session wins. Returns `false` if the PN row has no open session. */
export function moveSession(keys: TransactionalKeyStore, pn: string, lid: string): Promise<boolean> {
  // Lock order: the PN row before the LID row.
  return keys.withRowLock('session', pn, async () => {
    const old = readRecord(await readRow(keys, 'session', pn))
    if (!old?.open) return false
    await keys.withRowLock('session', lid, async () => {
      const record = mergeRecords(readRecord(await readRow(keys, 'session', lid)) ?? { closed: [] }, old)
      await keys.set({ session: { [lid]: serializeRecord(record), [pn]: null } })
    })
    return true
  })
}
