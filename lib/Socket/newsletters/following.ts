import type { NewsletterMetadata } from '../../Types/newsletter'
import { QueryIds, XWAPaths } from '../mex'
import { type Gateway, mutate, read } from './gateway'
import { parseNewsletterMetadata } from './metadata'

/** Looks up a newsletter by its JID or invite code. */
export async function newsletterMetadata(
  socket: Gateway,
  type: 'jid' | 'invite',
  key: string,
): Promise<NewsletterMetadata | null> {
  const variables = {
    fetch_creation_time: true,
    fetch_full_image: true,
    fetch_viewer_metadata: true,
    input: { key, type: type.toUpperCase() },
  }
  return parseNewsletterMetadata(await read(socket, QueryIds.METADATA, XWAPaths.xwa2_newsletter_metadata, variables))
}

// These return the raw GraphQL result.

export const newsletterSubscribers = (socket: Gateway, jid: string): Promise<unknown> =>
  read(socket, QueryIds.SUBSCRIBERS, XWAPaths.xwa2_newsletter_subscribers, { newsletter_id: jid })

export const newsletterFollow = (socket: Gateway, jid: string): Promise<unknown> =>
  mutate(socket, QueryIds.FOLLOW, XWAPaths.xwa2_newsletter_join_v2, { newsletter_id: jid })

export const newsletterUnfollow = (socket: Gateway, jid: string): Promise<unknown> =>
  mutate(socket, QueryIds.UNFOLLOW, XWAPaths.xwa2_newsletter_leave_v2, { newsletter_id: jid })

export const newsletterMute = (socket: Gateway, jid: string): Promise<unknown> =>
  mutate(socket, QueryIds.MUTE, XWAPaths.xwa2_newsletter_mute_v2, { newsletter_id: jid })

export const newsletterUnmute = (socket: Gateway, jid: string): Promise<unknown> =>
  mutate(socket, QueryIds.UNMUTE, XWAPaths.xwa2_newsletter_unmute_v2, { newsletter_id: jid })
