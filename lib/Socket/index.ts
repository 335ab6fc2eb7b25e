import { DEFAULT_CONNECTION_CONFIG } from '../Defaults/config'
import type { SocketOptions } from '../Types/config'
import { makeCommunitiesSocket } from './communities'

export type WASocket = ReturnType<typeof makeWASocket>

/**
 * Connects to the service with these credentials. Each layer builds the next inner one and adds its own members:
 * communities, business, receiving, sending, newsletters, groups, chats, core.
 */
export const makeWASocket = (config: SocketOptions) =>
  makeCommunitiesSocket({ ...DEFAULT_CONNECTION_CONFIG, ...config })

export default makeWASocket
