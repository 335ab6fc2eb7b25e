import type { proto } from '../../ZIZidur'
import type { Contact } from '../Types/chat'
import type { EventEmitter, LIDMapping } from '../Types/events'
import type { Logger } from '../Types/logger'
import { isLidUser, isPnUser } from '../WABinary/jid-utils'

export type SyncActionResult =
  { event: 'contacts.upsert'; data: Contact[] } | { event: 'lid-mapping.update'; data: LIDMapping }

type Names = Pick<proto.SyncActionValue.ContactAction, 'fullName' | 'firstName' | 'username'>

export const namesOfContact = ({ fullName, firstName, username }: Names): Pick<Contact, 'name' | 'username'> => ({
  name: fullName || firstName || username || undefined,
  username: username || undefined,
})

/** The events for a contact action, which is an entry of the phone's address book. */
export function processContactAction(
  action: proto.SyncActionValue.ContactAction,
  id: string | undefined,
  logger?: Logger,
): SyncActionResult[] {
  const { fullName, lidJid, pnJid } = action
  if (!id) {
    const present = { hasFullName: !!fullName, hasLidJid: !!lidJid, hasPnJid: !!pnJid }
    logger?.warn(present, 'contactAction sync: missing id in index')
    return []
  }

  const isByNumber = isPnUser(id)
  const phoneNumber = isByNumber ? id : pnJid || undefined
  const contact = { id, ...namesOfContact(action), lid: lidJid || undefined, phoneNumber }
  const results: SyncActionResult[] = [{ event: 'contacts.upsert', data: [contact] }]
  if (isByNumber && lidJid && isLidUser(lidJid)) {
    results.push({ event: 'lid-mapping.update', data: { lid: lidJid, pn: id } })
  }
  return results
}

export function emitSyncActionResults(ev: Pick<EventEmitter, 'emit'>, results: SyncActionResult[]): void {
  for (const { event, data } of results) ev.emit(event, data)
}
