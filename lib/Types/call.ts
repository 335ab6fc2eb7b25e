export type CallStatus =
  'offer' | 'ringing' | 'timeout' | 'terminate' | 'reject' | 'accept' | 'preaccept' | 'transport' | 'relaylatency'

export interface CallEvent {
  chatId: string
  from: string
  callerPn?: string
  id: string
  date: Date
  offline: boolean
  status: CallStatus
  latencyMs?: number
  isVideo?: boolean
  isGroup?: boolean
  groupJid?: string
}
