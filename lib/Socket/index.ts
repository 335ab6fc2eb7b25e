import { DEFAULT_CONNECTION_CONFIG } from '../Defaults/config'
import type { SocketConfig, SocketOptions } from '../Types/config'
import { trimUndefined } from '../Utils/common/generics'
import { type CommunitiesSocket, makeCommunitiesSocket } from './communities'

/** The members of all layers, without the wiring between them. */
export type WASocket = Omit<CommunitiesSocket, 'processMessagesWith'>

/**
 * Connects to the service with these credentials. Each layer builds the next inner one and adds its own members:
 * communities, business, receiving, sending, newsletters, groups, chats, core.
 */
export const makeWASocket = (options: SocketOptions): WASocket => makeCommunitiesSocket(withDefaults(options))

/** An `undefined` option keeps its default, except for the two where it omits a field from the client payload. */
function withDefaults(options: SocketOptions): SocketConfig {
  const { countryCode, syncFullHistory } = { ...DEFAULT_CONNECTION_CONFIG, ...options }
  return { ...DEFAULT_CONNECTION_CONFIG, ...trimUndefined({ ...options }), countryCode, syncFullHistory }
}

export default makeWASocket
