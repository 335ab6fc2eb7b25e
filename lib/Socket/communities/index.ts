import type { SocketConfig } from '../../Types/config'
import { makeBusinessSocket } from '../business'

export type CommunitiesSocket = ReturnType<typeof makeCommunitiesSocket>

/** Communities. */
export const makeCommunitiesSocket = (config: SocketConfig) => makeBusinessSocket(config)
