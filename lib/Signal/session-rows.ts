import type { LRUCache } from 'lru-cache'
import type { TransactionalKeyStore } from '../Types/auth'
import { addressOf, phoneNumberOf } from './address'
import type { LIDMappingStore } from './lid-mapping'
import { joinRecords, serializeRecord } from './Session'
import { readRecord, readRow } from './storage'

/**
 * Where sessions lie. All sessions with one device are in one row, under its LID if that is known here, else under its
 * phone number, whichever address a caller uses. Work on a row takes the row's lock.
 */
export interface SessionRows {
  keys: TransactionalKeyStore
  lidMapping: LIDMappingStore
  /** Phone-number rows that were emptied, each with its LID row. They stay empty: a mapping is never forgotten. */
  migratedSessionCache: LRUCache<string, string>
}

export async function sessionRowOf({ lidMapping }: SessionRows, jid: string): Promise<string> {
  const address = addressOf(jid)
  const pn = phoneNumberOf(jid)
  const lid = pn && (await lidMapping.knownLIDForPN(pn))
  return lid ? addressOf(lid) : address
}

/**
 * Works on a device's row alone, once. What lay under the phone number is moved first: a pre-key message that missed its
 * session there would begin it a second time, and the two copies would diverge.
 */
export async function withSessionRow<T>(rows: SessionRows, jid: string, work: (id: string) => Promise<T>): Promise<T> {
  for (;;) {
    const id = await followMapping(rows, jid)
    const outcome = await rows.keys.withRowLock('session', id, async () =>
      // The LID may have become known, or another one, while others held the row.
      (await sessionRowOf(rows, jid)) === id ? { result: await work(id) } : undefined,
    )
    if (outcome) return outcome.result
  }
}

/** Brings a session under the LID that was begun before the LID was known. Gives the row in which it lies now. */
export async function followMapping(rows: SessionRows, jid: string): Promise<string> {
  const [pn, lid] = await bothRowsOf(rows, jid)
  if (pn && lid && rows.migratedSessionCache.get(pn) !== lid) {
    await moveSession(rows.keys, pn, lid)
    rows.migratedSessionCache.set(pn, lid)
  }
  return lid ?? addressOf(jid)
}

/** The rows in which sessions with a device can lie. */
export async function bothRowsOf({ lidMapping }: SessionRows, jid: string): Promise<[pn?: string, lid?: string]> {
  const address = addressOf(jid)
  const ownPn = phoneNumberOf(jid)
  const pn = ownPn ?? (await lidMapping.getPNForLID(jid))
  const lid = pn && (await lidMapping.knownLIDForPN(pn))
  if (ownPn) return [address, lid ? addressOf(lid) : undefined]
  // The number may have passed to another user since.
  return [pn && lid && addressOf(lid) === address ? addressOf(pn) : undefined, address]
}

/** Moves what a row holds to another one. An open session there stays the open one. */
export function moveSession(keys: TransactionalKeyStore, pn: string, lid: string): Promise<boolean> {
  // Whoever needs both rows locks the phone number's first.
  return keys.withRowLock('session', pn, async () => {
    const old = readRecord(await readRow(keys, 'session', pn))
    if (!old?.open) return false
    await keys.withRowLock('session', lid, async () => {
      const record = joinRecords(readRecord(await readRow(keys, 'session', lid)) ?? { closed: [] }, old)
      await keys.set({ session: { [lid]: serializeRecord(record), [pn]: null } })
    })
    return true
  })
}
