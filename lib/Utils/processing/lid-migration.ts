/*
 * Decodes the phone's payload into pairs of LID and PN addresses, stores them in one call and then
 * moves the sessions one after another. A missing payload decodes to no pairs.
 */
import { longToString, proto } from '../../../ZIZidur'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { Processing } from './context'

/** Stores the PN-to-LID mappings that the phone sends, and migrates those users' sessions to their LIDs. */
export async function migrateToLids(
  { lidMigrationMappingSyncMessage }: proto.Message.ProtocolMessage,
  { context }: Processing,
): Promise<void> {
  const { signalRepository, logger } = context
  const { pnToLidMappings, chatDbMigrationTimestamp } = proto.LIDMigrationMappingSyncPayload.decode(
    lidMigrationMappingSyncMessage?.encodedMappingPayload ?? new Uint8Array(),
  )
  logger.debug(
    { pnToLidMappings: pnToLidMappings?.length, chatDbMigrationTimestamp },
    'got lid mappings and chat db migration timestamp',
  )

  const pairs = (pnToLidMappings ?? []).flatMap(({ pn, assignedLid, latestLid }) => {
    // The numbers are read as unsigned 64-bit, so large ids keep their digits. The latest LID wins
    // over the assigned one. A missing or zero id becomes '0', which drops the pair.
    const [pnUser, lidUser] = [longToString(pn ?? 0, true), longToString(latestLid ?? assignedLid ?? 0, true)]
    return pnUser === '0' || lidUser === '0' ? [] : [{ lid: `${lidUser}@lid`, pn: pnUser + USER_SERVER_JID }]
  })
  // Storing is awaited first, so the mappings are there when sessions move.
  await signalRepository.lidMapping.storeLIDPNMappings(pairs)
  for (const { lid, pn } of pairs) await signalRepository.migrateSession(pn, lid)
}
