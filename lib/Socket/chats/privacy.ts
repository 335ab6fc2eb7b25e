import { getAllBinaryNodeChildren, reduceBinaryNodeToDictionary } from '../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { CoreSocket } from '../core'
import { queryAnswered } from '../query-answered'
import type { ChatsState } from './state'

export type Privacy = 'all' | 'contacts' | 'contact_blacklist' | 'none'
export type OnlinePrivacy = 'all' | 'match_last_seen'
export type ReadReceiptsPrivacy = 'all' | 'none'
export type GroupAddPrivacy = 'all' | 'contacts' | 'contact_blacklist'

/** The privacy settings by category. Cached after the first query, unless `force` is set. */
export async function fetchPrivacySettings(
  chats: ChatsState,
  force = false,
): Promise<Record<string, string | undefined>> {
  if (chats.privacySettings && !force) return chats.privacySettings
  const answer = await queryAnswered(chats.core, {
    tag: 'iq',
    attrs: { xmlns: 'privacy', to: USER_SERVER_JID, type: 'get' },
    content: [{ tag: 'privacy', attrs: {} }],
  })
  chats.privacySettings = reduceBinaryNodeToDictionary(getAllBinaryNodeChildren(answer)[0], 'category')
  return chats.privacySettings
}

async function privacyQuery(core: CoreSocket, name: string, value: string): Promise<void> {
  await queryAnswered(core, {
    tag: 'iq',
    attrs: { xmlns: 'privacy', to: USER_SERVER_JID, type: 'set' },
    content: [{ tag: 'privacy', attrs: {}, content: [{ tag: 'category', attrs: { name, value } }] }],
  })
}

const setterOf =
  <Value extends string>(name: string) =>
  (core: CoreSocket, value: Value): Promise<void> =>
    privacyQuery(core, name, value)

export const updateMessagesPrivacy = setterOf<string>('messages')
export const updateCallPrivacy = setterOf<string>('calladd')
export const updateLastSeenPrivacy = setterOf<Privacy>('last')
export const updateOnlinePrivacy = setterOf<OnlinePrivacy>('online')
export const updateProfilePicturePrivacy = setterOf<Privacy>('profile')
export const updateStatusPrivacy = setterOf<Privacy>('status')
export const updateReadReceiptsPrivacy = setterOf<ReadReceiptsPrivacy>('readreceipts')
export const updateGroupsAddPrivacy = setterOf<GroupAddPrivacy>('groupadd')

/** The default disappearing-message duration for new chats, in seconds; 0 turns it off. */
export async function updateDefaultDisappearingMode(core: CoreSocket, duration: number): Promise<void> {
  await queryAnswered(core, {
    tag: 'iq',
    attrs: { xmlns: 'disappearing_mode', to: USER_SERVER_JID, type: 'set' },
    content: [{ tag: 'disappearing_mode', attrs: { duration: duration.toString() } }],
  })
}
