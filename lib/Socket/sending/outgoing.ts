import type { Me, TrustedContactTokenRow } from '../../Types/auth'
import type { MessageContent } from '../../Types/message'
import { jidDecode } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'

export interface RelayMessageOptions {
  messageId?: string
  /** Sends the message again to this one device, which has asked for it so many times. */
  participant?: { jid: string; count: number }
  /** Further attributes of the stanza. The category "peer" is for the own phone alone. */
  additionalAttributes?: Record<string, string>
  /** Further children of the stanza. */
  additionalNodes?: BinaryNode[]
  /** Whether groups may take the devices of their members from the cache; single people's always come from there. */
  useUserDevicesCache?: boolean
  useCachedGroupMetadata?: boolean
  /** Who is to see a status. */
  statusJidList?: string[]
}

/** A message on its way out. */
export interface Outgoing {
  id: string
  /** Where it goes, as the caller has written it. */
  jid: string
  message: MessageContent
  me: Me
  options: RelayMessageOptions
  /** Attributes of every encrypted copy. */
  encAttrs: BinaryNode['attrs']
}

/** What is known of a contact's token and the own one, and under which address. */
export interface ContactTokens {
  storageJid: string
  row?: TrustedContactTokenRow | null
}

/** What encryption adds to the stanza of a message. */
export interface Sealed {
  content: BinaryNode[]
  attrs?: BinaryNode['attrs']
  /** Some device has never heard from this one and wants to see who vouches for it. */
  beginsSession: boolean
  /** The message as its recipients get it, for the reporting token. */
  reported?: MessageContent
  /** Set when it goes to a person: only they have tokens. */
  tokens?: ContactTokens
}

/** Is this one of the account's own addresses, whatever the device? */
export function isOwnUser({ id, lid }: Me, jid: string): boolean {
  const user = jidDecode(jid)?.user
  return user !== undefined && (user === jidDecode(id)?.user || user === jidDecode(lid)?.user)
}

/** The account's other devices get this in place of the message: it says which chat it belongs to. */
export const deviceSentCopy = ({ jid, message }: Outgoing): MessageContent => ({
  deviceSentMessage: { destinationJid: jid, message },
  messageContextInfo: message.messageContextInfo,
})
