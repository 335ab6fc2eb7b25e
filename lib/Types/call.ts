export type WACallUpdateType =
  'offer' | 'ringing' | 'timeout' | 'terminate' | 'reject' | 'accept' | 'preaccept' | 'transport' | 'relaylatency'

export interface WACallEvent {
  chatId: string
  from: string
  callerPn?: string
  id: string
  date: Date
  offline: boolean
  status: WACallUpdateType
  latencyMs?: number
  isVideo?: boolean
  isGroup?: boolean
  groupJid?: string
}
