import { USER_SERVER } from '../../Defaults/settings'
import { getBinaryNodeChild, getBinaryNodeChildren, getBinaryNodeChildString } from '../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import { USyncQuery, type USyncResultEntry } from '../../WAUSync/usync-query'
import { USyncUser } from '../../WAUSync/usync-user'
import type { CoreSocket } from '../core'

/** The "about" texts of these users. */
export const fetchStatus = (core: CoreSocket, ...jids: string[]): Promise<USyncResultEntry[] | undefined> =>
  queryUsers(core, new USyncQuery().withStatusProtocol(), jids)

/** These users' default disappearing-message durations for new chats. */
export const fetchDisappearingDuration = (
  core: CoreSocket,
  ...jids: string[]
): Promise<USyncResultEntry[] | undefined> => queryUsers(core, new USyncQuery().withDisappearingModeProtocol(), jids)

async function queryUsers(
  core: CoreSocket,
  query: USyncQuery,
  jids: string[],
): Promise<USyncResultEntry[] | undefined> {
  for (const jid of jids) query.withUser(new USyncUser().withId(jid))
  return (await core.executeUSyncQuery(query))?.list
}

export interface BusinessProfile {
  wid: string | undefined
  address: string | undefined
  description: string
  website: string[]
  email: string | undefined
  category: string | undefined
  business_hours: {
    timezone: string | undefined
    /** The raw attributes for each weekday's opening hours. */
    business_config: Record<string, string | undefined>[] | undefined
  }
}

export async function getBusinessProfile({ query }: CoreSocket, jid: string): Promise<BusinessProfile | undefined> {
  const answer = await query({
    tag: 'iq',
    attrs: { to: USER_SERVER, xmlns: 'w:biz', type: 'get' },
    content: [{ tag: 'business_profile', attrs: { v: '244' }, content: [{ tag: 'profile', attrs: { jid } }] }],
  })
  const profile = getBinaryNodeChild(getBinaryNodeChild(answer, 'business_profile'), 'profile')
  if (!profile) return undefined

  const website = getBinaryNodeChildString(profile, 'website')
  const hours = getBinaryNodeChild(profile, 'business_hours')
  return {
    wid: profile.attrs.jid,
    address: getBinaryNodeChildString(profile, 'address'),
    description: getBinaryNodeChildString(profile, 'description') ?? '',
    website: website ? [website] : [],
    email: getBinaryNodeChildString(profile, 'email'),
    category: getBinaryNodeChildString(getBinaryNodeChild(profile, 'categories'), 'category'),
    business_hours: {
      timezone: hours?.attrs.timezone,
      business_config: hours && getBinaryNodeChildren(hours, 'business_hours_config').map(({ attrs }) => attrs),
    },
  }
}

export interface ListedBot {
  jid: string
  personaId: string
}

export async function getBotListV2({ query }: CoreSocket): Promise<ListedBot[]> {
  const answer = await query({
    tag: 'iq',
    attrs: { xmlns: 'bot', to: USER_SERVER_JID, type: 'get' },
    content: [{ tag: 'bot', attrs: { v: '2' } }],
  })
  return getBinaryNodeChildren(getBinaryNodeChild(answer, 'bot'), 'section')
    .filter(({ attrs }) => attrs.type === 'all')
    .flatMap(section => getBinaryNodeChildren(section, 'bot'))
    .map(({ attrs }) => ({ jid: attrs.jid ?? '', personaId: attrs.persona_id ?? '' }))
}
