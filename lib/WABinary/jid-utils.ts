import { GROUP_SERVER, LEGACY_USER_SERVER, USER_SERVER } from '../Defaults/settings'

/**
 * A parsed JID: `user[_agent][:device]@server`. The agent survives parsing only as the domain type, and only on a
 * server that does not imply one.
 */
export interface JidParts {
  user: string
  server: string
  domainType: number
  device: number | undefined
}

/** The domain types, which encode the server of a device JID on the wire. */
export const WAJIDDomains = { WHATSAPP: 0, LID: 1, HOSTED: 128, HOSTED_LID: 129 } as const

/** The id of a business's hosted device. It is on the servers "hosted" and "hosted.lid" only. */
export const HOSTED_DEVICE = 99

const SERVER_OF_DOMAIN = new Map<number, string>([
  [WAJIDDomains.LID, 'lid'],
  [WAJIDDomains.HOSTED, 'hosted'],
  [WAJIDDomains.HOSTED_LID, 'hosted.lid'],
])
const DOMAIN_OF_SERVER = new Map([...SERVER_OF_DOMAIN].map(([domain, server]) => [server, domain]))

/** Every server that can occur in one of the service's JIDs. */
export const JID_SERVERS: ReadonlySet<string> = new Set([
  USER_SERVER,
  LEGACY_USER_SERVER,
  GROUP_SERVER,
  ...DOMAIN_OF_SERVER.keys(),
  'broadcast',
  'newsletter',
  'bot',
])

/** The service's own JID, to which IQs are addressed. */
export const USER_SERVER_JID = `@${USER_SERVER}`
export const SERVER_JID = `server@${LEGACY_USER_SERVER}`
/** The sender of the service's announcements. */
export const PSA_WID = `0@${LEGACY_USER_SERVER}`
export const OFFICIAL_BIZ_JID = `16505361212@${LEGACY_USER_SERVER}`
/** The AI assistant. */
export const RIRU_VI_JID = `13135550002@${LEGACY_USER_SERVER}`
export const STORIES_JID = 'status@broadcast'

type MaybeJid = string | null | undefined

export function jidDecode(jid: MaybeJid): JidParts | undefined {
  const at = typeof jid === 'string' ? jid.indexOf('@') : -1
  if (!jid || at < 0) return undefined

  const local = jid.slice(0, at)
  const server = jid.slice(at + 1)
  const userAndAgent = before(local, ':')
  const agent = between(userAndAgent, '_')
  const device = between(local, ':')
  return {
    user: before(userAndAgent, '_'),
    server,
    domainType: DOMAIN_OF_SERVER.get(server) ?? (agent ? Number.parseInt(agent, 10) : WAJIDDomains.WHATSAPP),
    device: device ? Number(device) : undefined,
  }
}

/** The text before the first mark, or all of it. */
function before(text: string, mark: string): string {
  const end = text.indexOf(mark)
  return end < 0 ? text : text.slice(0, end)
}

/** The text between the first mark and the next one, or the end. */
function between(text: string, mark: string): string {
  const start = text.indexOf(mark)
  return start < 0 ? '' : before(text.slice(start + 1), mark)
}

/** Device 0 is the user's own phone and is never written. */
export function jidEncode(user: MaybeJid, server: string, device?: number, agent?: number | string): string {
  return `${user ?? ''}${agent ? `_${agent}` : ''}${device ? `:${device}` : ''}@${server}`
}

/** Strips agent and device, and maps the legacy user server to the current one. Returns '' for a non-JID. */
export function jidNormalizedUser(jid: MaybeJid): string {
  const parts = jidDecode(jid)
  return parts ? jidEncode(parts.user, parts.server === LEGACY_USER_SERVER ? USER_SERVER : parts.server) : ''
}

/** The user of `toJid` with the device of `fromJid`. */
export function transferDevice(fromJid: MaybeJid, toJid: string): string {
  const to = jidDecode(toJid)
  if (!to) throw new Error(`not an address: "${toJid}"`)
  return jidEncode(to.user, to.server, jidDecode(fromJid)?.device)
}

/** Compares the user parts only: the same digits on two servers count as the same user. */
export function areJidsSameUser(a: MaybeJid, b: MaybeJid): boolean {
  return jidDecode(a)?.user === jidDecode(b)?.user
}

/** Like `areJidsSameUser`, but `false` when the user part is missing: two absent JIDs are not the same user. */
export const isSameUser = (a: MaybeJid, b: MaybeJid): boolean => !!jidDecode(a)?.user && areJidsSameUser(a, b)

export function getServerFromDomainType(initialServer: string, domainType?: number): string {
  return SERVER_OF_DOMAIN.get(domainType ?? WAJIDDomains.WHATSAPP) ?? initialServer
}

const endsWith = (suffix: string) => (jid: MaybeJid) => jid?.endsWith(suffix) ?? false

export const isPnUser = endsWith(`@${USER_SERVER}`)
export const isLidUser = endsWith('@lid')
export const isHostedPnUser = endsWith('@hosted')
export const isHostedLidUser = endsWith('@hosted.lid')
/** A PN JID, ordinary or hosted. */
export const isAnyPnUser = (jid: MaybeJid): boolean => isPnUser(jid) || isHostedPnUser(jid)
/** A LID JID, ordinary or hosted. */
export const isAnyLidUser = (jid: MaybeJid): boolean => isLidUser(jid) || isHostedLidUser(jid)
export const isJidGroup = endsWith(`@${GROUP_SERVER}`)
export const isJidBroadcast = endsWith('@broadcast')
export const isJidStatusBroadcast = (jid: MaybeJid): boolean => jid === STORIES_JID
export const isJidNewsletter = endsWith('@newsletter')
export const isJidMetaAI = endsWith('@bot')

const isLegacyUser = endsWith(`@${LEGACY_USER_SERVER}`)
/** The phone numbers of the service's bots. */
export const BOT_PHONE_REGEX = /^(1313555\d{4}|131655500\d{2})$/
export const isJidBot = (jid: MaybeJid): boolean => isLegacyUser(jid) && BOT_PHONE_REGEX.test(before(jid ?? '', '@'))
