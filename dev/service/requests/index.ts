import { accountRequests } from './account'
import { groupRequests } from './groups'
import type { Handler } from './handler'
import { keyRequests } from './keys'
import { mediaRequests } from './media'
import { messageHandlers } from './messages'
import { pairingRequests } from './pairing'
import { userRequests } from './users'

/** What the service does with each stanza, by its name. */
export const handlers = new Map<string, Handler>(
  Object.entries({
    ...accountRequests,
    ...groupRequests,
    ...keyRequests,
    ...mediaRequests,
    ...messageHandlers,
    ...pairingRequests,
    ...userRequests,
  }),
)
