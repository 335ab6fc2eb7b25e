import type { SocketConfig } from '../../Types/config'
import { makeNewsletterSocket } from '../newsletters'

export type MessagesSocket = ReturnType<typeof makeMessagesSocket>

/** Outgoing messages and receipts. */
export const makeMessagesSocket = (config: SocketConfig) => makeNewsletterSocket(config)
