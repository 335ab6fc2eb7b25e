import type { TransactionalKeyStore } from '../Types/auth'
import { addressOf, phoneNumberOf } from './address'
import type { LocalLIDMapping } from './lid-mapping'
import { joinRecords, serializeRecord } from './Session'
import { readRecord } from './storage'

/**
 * Where sessions lie. All sessions with one device are in one row, under its LID if that is known here, else under its
 * phone number, whichever address a caller uses. Work on a row takes the row's lock.
 */
export interface SessionRows {
  keys: TransactionalKeyStore
  lidMapping: LocalLIDMapping
}

export async function sessionRowOf({ lidMapping }: SessionRows, jid: string): Promise<string> {
  const address = addressOf(jid)
  const pn = phoneNumberOf(jid)
  const lid = pn && (await lidMapping.knownLIDForPN(pn))
  return lid ? addressOf(lid) : address
}

/**
 * Works on a device's row alone. If it fails and the device has two addresses, it gets a second try: the session may have
 * lain under the phone number until now, or have been on its way.
 */
export async function withSessionRow<T>(rows: SessionRows, jid: string, work: (id: string) => Promise<T>): Promise<T> {
  try {
    return await workOnRow(rows, jid, work)
  } catch (error) {
    if (await followMapping(rows, jid)) return workOnRow(rows, jid, work)
    throw error
  }
}

type Outcome<T> = { result: T } | { movedTo: string }

async function workOnRow<T>(rows: SessionRows, jid: string, work: (id: string) => Promise<T>): Promise<T> {
  const pn = phoneNumberOf(jid)
  for (let id = await sessionRowOf(rows, jid); ; ) {
    const outcome = await rows.keys.withRowLock<Outcome<T>>('session', id, async () => {
      // The LID may have become known, or another one, while others held the row.
      const lid = pn && rows.lidMapping.cachedLIDForPN(pn)
      const current = lid ? addressOf(lid) : id
      return current === id ? { result: await work(id) } : { movedTo: current }
    })
    if ('result' in outcome) return outcome.result
    id = outcome.movedTo
  }
}

/**
 * Brings a session under the LID that was begun before the LID was known. Tells whether one is known: then the session
 * is there now, whoever has moved it.
 */
export async function followMapping(rows: SessionRows, jid: string): Promise<boolean> {
  const [pn, lid] = await bothRowsOf(rows, jid)
  if (pn === undefined || lid === undefined) return false
  await moveSession(rows.keys, pn, lid)
  return true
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
  return keys.withRowLock('session', pn, () =>
    keys.withRowLock('session', lid, async () => {
      const rows = await keys.get('session', [pn, lid])
      const old = readRecord(rows[pn])
      if (!old?.open) return false
      const record = joinRecords(readRecord(rows[lid]) ?? { closed: [] }, old)
      await keys.set({ session: { [lid]: serializeRecord(record), [pn]: null } })
      return true
    }),
  )
}
