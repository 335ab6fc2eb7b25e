/*
 * Moves a user's sessions from PN rows to LID rows, or deletes them under both. Migration pairs
 * the two addresses of each device and passes those with a PN row to `moveSession` in turn.
 * Deletion first gathers the ids of all rows, then clears each one under its row lock.
 */
import type { Logger } from '../Types/logger'
import { isAnyLidUser, isAnyPnUser, jidDecode } from '../WABinary/jid-utils'
import { deviceAddresses } from './address'
import { bothRowsOf, moveSession, type SessionRows } from './session-rows'
import { readRow } from './storage'

/** Moves the open sessions of all a user's known devices from their PN rows to their LID rows. */
export async function migrateSession(
  { keys }: SessionRows,
  logger: Logger,
  fromJid: string,
  toJid: string,
): Promise<{ migrated: number; skipped: number; total: number }> {
  const [from, to] = [jidDecode(fromJid), jidDecode(toJid)]
  if (!from || !to || !isAnyLidUser(toJid)) return { migrated: 0, skipped: 0, total: 0 }
  if (!isAnyPnUser(fromJid)) return { migrated: 0, skipped: 0, total: 1 }
  logger.debug({ fromJid }, 'bulk device migration - loading all user devices')
  // Without a list nothing moves, not even the session of the given device.
  const listed = await readRow(keys, 'device-list', from.user)
  if (!listed) return { migrated: 0, skipped: 0, total: 0 }

  // The given device may be absent from the list: 0, 5 and 99 with device 2 make four devices.
  const devices = new Set([...listed.map(Number), from.device ?? 0])
  const addresses = [...devices].map(device => deviceAddresses(from.user, to.user, device))
  const rows = await keys.get(
    'session',
    addresses.map(([pn]) => pn),
  )
  const toMove = addresses.filter(([pn]) => rows[pn])
  logger.debug(
    { fromJid, totalDevices: devices.size, devicesWithSessions: toMove.length, devices: toMove },
    'bulk device migration complete - all user devices processed',
  )
  let migrated = 0
  for (const [pn, lid] of toMove) if (await moveSession(keys, pn, lid)) migrated++
  if (migrated) logger.debug({ migratedSessions: migrated }, 'bulk session migration complete')
  return { migrated, skipped: toMove.length - migrated, total: toMove.length }
}

/** Deletes these devices' sessions under both PN and LID: one left under the PN would be migrated back in. */
export async function deleteSession(rows: SessionRows, jids: string[]): Promise<void> {
  // A set, since repeated JIDs, or a user's PN and LID, can lead to the same rows. A JID that
  // throws here stops the call before anything is deleted.
  const ids = new Set<string>()
  for (const jid of jids) {
    for (const id of await bothRowsOf(rows, jid)) if (id) ids.add(id)
  }
  for (const id of ids) await rows.keys.withRowLock('session', id, () => rows.keys.set({ session: { [id]: null } }))
}
