import { accountRequests } from './account'
import { appStateRequests } from './app-state'
import { catalogRequests } from './catalog'
import { groupRequests } from './groups'
import type { Handler } from './handler'
import { keyRequests } from './keys'
import { mediaRequests } from './media'
import { messageHandlers } from './messages'
import { newsletterRequests } from './newsletters'
import { pairingRequests } from './pairing'
import { userRequests } from './users'

/** All stanza handlers, keyed by `nameOf`. */
export const handlers = new Map<string, Handler>(
  Object.entries({
    ...accountRequests,
    ...catalogRequests,
    ...appStateRequests,
    ...groupRequests,
    ...keyRequests,
    ...mediaRequests,
    ...messageHandlers,
    ...newsletterRequests,
    ...pairingRequests,
    ...userRequests,
  }),
)
