import type { SocketConfig } from '../../Types/config'
import { makeChatsSocket } from '../chats'

export type GroupsSocket = ReturnType<typeof makeGroupsSocket>

/** Groups. */
export const makeGroupsSocket = (config: SocketConfig) => makeChatsSocket(config)
