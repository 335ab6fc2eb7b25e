import type { SignalRepository } from '../../Types/signal'
import { isAnyLidUser, isAnyPnUser } from '../../WABinary/jid-utils'

/** The JID, plus its PN or LID counterpart if stored. No USync query: traffic with the user has stored the mapping. */
export async function addressesOf(
  jid: string,
  { lidMapping }: Pick<SignalRepository, 'lidMapping'>,
): Promise<string[]> {
  if (!isAnyLidUser(jid) && !isAnyPnUser(jid)) return [jid]
  const other = await (isAnyLidUser(jid) ? lidMapping.getPNForLID(jid) : lidMapping.knownLIDForPN(jid)).catch(
    () => null,
  )
  return other ? [jid, other] : [jid]
}
