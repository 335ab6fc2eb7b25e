import type { Me, TrustedContactTokenRow } from '../../Types/auth'
import type { MessageContent } from '../../Types/message'
import { isJidGroup, isJidStatusBroadcast, jidDecode } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'

export interface RelayMessageOptions {
  messageId?: string
  /** Resends to this one device, in answer to a retry receipt with this count. */
  participant?: { jid: string; count: number }
  /** Extra stanza attributes. With the category "peer" the message goes to our phone only. */
  additionalAttributes?: Record<string, string>
  /** Extra stanza children. */
  additionalNodes?: BinaryNode[]
  /** Whether group and status messages may use cached device lists; 1:1 messages always do. */
  useUserDevicesCache?: boolean
  useCachedGroupMetadata?: boolean
  /** The audience of a status. Without it, the status reaches nobody. */
  statusJidList?: string[]
}

export interface Outgoing {
  id: string
  /** The destination, exactly as the caller passed it. */
  jid: string
  message: MessageContent
  me: Me
  options: RelayMessageOptions
  /** Attributes for the `enc` nodes. */
  encAttrs: BinaryNode['attrs']
}

/** A contact's tctoken row, and the JID under which it is stored. */
export interface ContactTokens {
  storageJid: string
  row?: TrustedContactTokenRow | null
}

/** What encryption adds to the stanza of a message. */
export interface StanzaParts {
  content: BinaryNode[]
  attrs?: BinaryNode['attrs']
  /** The stanza needs our `device-identity` node: it contains a "pkmsg" or is a resend. */
  shouldIncludeDeviceIdentity: boolean
  /** The message as its recipients get it, for the reporting token. */
  reportable?: MessageContent
  /** Set for 1:1 messages only. */
  tokens?: ContactTokens
}

/** Group and status messages are encrypted once, with our sender key. */
export const usesSenderKey = (jid: string): boolean => isJidGroup(jid) || isJidStatusBroadcast(jid)

/** Whether the JID's user is our own PN or LID, on any device. */
export function isOwnUser({ id, lid }: Me, jid: string): boolean {
  const user = jidDecode(jid)?.user
  return user !== undefined && (user === jidDecode(id)?.user || user === jidDecode(lid)?.user)
}

/** Whether the JID is a user's phone, not one of their linked devices. */
export const isPhone = (jid: string): boolean => !jidDecode(jid)?.device

/** Wraps the message for our other devices, naming the chat that it was sent to. */
export const deviceSentCopy = ({ jid, message }: Outgoing): MessageContent => ({
  deviceSentMessage: { destinationJid: jid, message },
  messageContextInfo: message.messageContextInfo,
})
