import type { WAMediaUpload } from '../../Types/message-content'
import type { NewsletterCreateResult, NewsletterMetadata, NewsletterUpdate } from '../../Types/newsletter'
import { generateProfilePicture } from '../../Utils/media/thumbnails'
import { QueryIds, unexpectedStructure, XWAPaths } from '../mex'
import { type Gateway, mutate, read } from './gateway'
import { parseNewsletterCreateResponse } from './metadata'

export async function newsletterCreate(
  socket: Gateway,
  name: string,
  description?: string,
): Promise<NewsletterCreateResult> {
  const path = XWAPaths.xwa2_newsletter_create
  const input = { name, description: description ?? null }
  const created = await mutate<NewsletterMetadata | null>(socket, QueryIds.CREATE, path, { input })
  if (!created) throw unexpectedStructure(path)
  return parseNewsletterCreateResponse(created)
}

/** Returns the raw GraphQL result. The newsletter's settings can't be changed this way. */
export const newsletterUpdate = (socket: Gateway, jid: string, updates: NewsletterUpdate): Promise<unknown> =>
  mutate(socket, QueryIds.UPDATE_METADATA, 'xwa2_newsletter_update', {
    newsletter_id: jid,
    updates: { ...updates, settings: null },
  })

export const newsletterUpdateName = (socket: Gateway, jid: string, name: string) =>
  newsletterUpdate(socket, jid, { name })

export const newsletterUpdateDescription = (socket: Gateway, jid: string, description: string) =>
  newsletterUpdate(socket, jid, { description })

export async function newsletterUpdatePicture(socket: Gateway, jid: string, content: WAMediaUpload): Promise<unknown> {
  const { img } = await generateProfilePicture(content)
  return newsletterUpdate(socket, jid, { picture: img.toString('base64') })
}

export const newsletterRemovePicture = (socket: Gateway, jid: string) => newsletterUpdate(socket, jid, { picture: '' })

export async function newsletterAdminCount(socket: Gateway, jid: string): Promise<number | undefined> {
  const path = XWAPaths.xwa2_newsletter_admin_count
  const answer = await read<{ admin_count?: number } | null>(socket, QueryIds.ADMIN_COUNT, path, { newsletter_id: jid })
  return answer?.admin_count
}

export async function newsletterChangeOwner(socket: Gateway, jid: string, newOwnerJid: string): Promise<void> {
  const variables = { newsletter_id: jid, user_id: newOwnerJid }
  await mutate(socket, QueryIds.CHANGE_OWNER, XWAPaths.xwa2_newsletter_change_owner, variables)
}

export async function newsletterDemote(socket: Gateway, jid: string, userJid: string): Promise<void> {
  await mutate(socket, QueryIds.DEMOTE, XWAPaths.xwa2_newsletter_demote, { newsletter_id: jid, user_id: userJid })
}

export async function newsletterDelete(socket: Gateway, jid: string): Promise<void> {
  await mutate(socket, QueryIds.DELETE, XWAPaths.xwa2_newsletter_delete_v2, { newsletter_id: jid })
}
