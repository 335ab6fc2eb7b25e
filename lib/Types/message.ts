import { proto } from '../../ZIZidur'

/** Whether a group or message uses PN or LID JIDs. */
export const WAMessageAddressingMode = { PN: 'pn', LID: 'lid' } as const
export type WAMessageAddressingMode = (typeof WAMessageAddressingMode)[keyof typeof WAMessageAddressingMode]

export const WAMessageStubType = proto.WebMessageInfo.StubType
export type WAMessageStubType = proto.WebMessageInfo.StubType
export const WAMessageStatus = proto.WebMessageInfo.Status
export type WAMessageStatus = proto.WebMessageInfo.Status

/**
 * A message key. The fields beyond the schema's four come from the stanza; they exist in memory only and are lost in
 * any protobuf conversion.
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
