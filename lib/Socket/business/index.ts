import type { SocketConfig } from '../../Types/config'
import { makeMessagesRecvSocket } from '../receiving'

export type BusinessSocket = ReturnType<typeof makeBusinessSocket>

/** Business profiles and catalogues. */
export const makeBusinessSocket = (config: SocketConfig) => makeMessagesRecvSocket(config)
