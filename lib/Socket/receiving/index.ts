import type { SocketConfig } from '../../Types/config'
import { makeMessagesSocket } from '../sending'

export type MessagesRecvSocket = ReturnType<typeof makeMessagesRecvSocket>

/** Incoming messages, receipts, notifications and calls. */
export const makeMessagesRecvSocket = (config: SocketConfig) => makeMessagesSocket(config)
