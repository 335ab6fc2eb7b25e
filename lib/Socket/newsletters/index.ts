import type { SocketConfig } from '../../Types/config'
import { makeGroupsSocket } from '../groups'
import { extendLayer, membersOf } from '../layer'
import {
  newsletterAdminCount,
  newsletterChangeOwner,
  newsletterCreate,
  newsletterDelete,
  newsletterDemote,
  newsletterRemovePicture,
  newsletterUpdate,
  newsletterUpdateDescription,
  newsletterUpdateName,
  newsletterUpdatePicture,
} from './administration'
import {
  newsletterFollow,
  newsletterMetadata,
  newsletterMute,
  newsletterSubscribers,
  newsletterUnfollow,
  newsletterUnmute,
} from './following'
import { newsletterFetchMessages, newsletterReactMessage, subscribeNewsletterUpdates } from './messages'

export type NewsletterSocket = ReturnType<typeof makeNewsletterSocket>

/** Newsletters. Posting to one is the sending layer's work, and their notifications are the receiving layer's. */
export function makeNewsletterSocket(config: SocketConfig) {
  const groups = makeGroupsSocket(config)

  const own = membersOf(groups)
  return extendLayer(groups, {
    newsletterCreate: own(newsletterCreate),
    newsletterUpdate: own(newsletterUpdate),
    newsletterUpdateName: own(newsletterUpdateName),
    newsletterUpdateDescription: own(newsletterUpdateDescription),
    newsletterUpdatePicture: own(newsletterUpdatePicture),
    newsletterRemovePicture: own(newsletterRemovePicture),
    newsletterAdminCount: own(newsletterAdminCount),
    newsletterChangeOwner: own(newsletterChangeOwner),
    newsletterDemote: own(newsletterDemote),
    newsletterDelete: own(newsletterDelete),

    newsletterMetadata: own(newsletterMetadata),
    newsletterSubscribers: own(newsletterSubscribers),
    newsletterFollow: own(newsletterFollow),
    newsletterUnfollow: own(newsletterUnfollow),
    newsletterMute: own(newsletterMute),
    newsletterUnmute: own(newsletterUnmute),

    newsletterReactMessage: own(newsletterReactMessage),
    newsletterFetchMessages: own(newsletterFetchMessages),
    subscribeNewsletterUpdates: own(subscribeNewsletterUpdates),
  })
}
