import type { SocketConfig } from '../../Types/config'
import { makeGroupsSocket } from '../groups'

export type NewsletterSocket = ReturnType<typeof makeNewsletterSocket>

/** Newsletters. */
export const makeNewsletterSocket = (config: SocketConfig) => makeGroupsSocket(config)
