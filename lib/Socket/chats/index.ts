import type { SocketConfig } from '../../Types/config'
import { makeSocket } from '../core'

export type ChatsSocket = ReturnType<typeof makeChatsSocket>

/** Chats, contacts, presence, privacy and app-state sync. */
export const makeChatsSocket = (config: SocketConfig) => makeSocket(config)
