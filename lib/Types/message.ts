import { proto } from '../../ZIZidur'

/** How a group or message is addressed: by phone-number or by LID addresses. */
export const WAMessageAddressingMode = { PN: 'pn', LID: 'lid' } as const
export type WAMessageAddressingMode = (typeof WAMessageAddressingMode)[keyof typeof WAMessageAddressingMode]

export const WAMessageStubType = proto.WebMessageInfo.StubType
export type WAMessageStubType = proto.WebMessageInfo.StubType
export const WAMessageStatus = proto.WebMessageInfo.Status
export type WAMessageStatus = proto.WebMessageInfo.Status

/**
 * The key of a message. Beyond the schema's four fields it carries what the receiving layer learned from the stanza;
 * those live in memory only and vanish in any schema conversion.
 */
export interface WAMessageKey extends proto.MessageKey {
  remoteJidAlt?: string
  remoteJidUsername?: string
  participantAlt?: string
  participantUsername?: string
  addressingMode?: WAMessageAddressingMode
  server_id?: string
  isViewOnce?: boolean
}

export type WAMessage = Omit<proto.WebMessageInfo, 'key'> & {
  key: WAMessageKey
  category?: string
  retryCount?: number
}

export type MessageContent = proto.Message
export type UpsertType = 'append' | 'notify'
export interface MessageReceiptUpdate {
  key: WAMessageKey
  receipt: proto.UserReceipt
}
export interface MessageUpdate {
  key: WAMessageKey
  update: Partial<WAMessage>
}
export type LastMessage = Pick<WAMessage, 'key' | 'messageTimestamp'>
