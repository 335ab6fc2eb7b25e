import { type ReachoutTimelock, ReachoutTimelockEnforcementType } from '../../Types/connection'
import type { LIDMapping } from '../../Types/events'
import { isLidUser, USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { buildUSyncRequest } from '../../WAUSync/request'
import { USyncQuery, type USyncResult } from '../../WAUSync/usync-query'
import { USyncUser } from '../../WAUSync/usync-user'
import { emit } from '../emit'
import { executeWMexQuery, QueryIds, type ReachoutTimelockPayload, XWAPaths } from '../mex'
import type { Connection } from './connection'
import { generateMessageTag, query } from './requests'

/** Runs a USync query. Returns `undefined` if no reply comes or it is not a result. */
export async function executeUSyncQuery(connection: Connection, usync: USyncQuery): Promise<USyncResult | undefined> {
  const request = buildUSyncRequest(usync, generateMessageTag(connection))
  return usync.parseUSyncQueryResult(await query(connection, request))
}

/** Returns the server's JID for each of these phone numbers that has an account. The others are omitted. */
export async function onWhatsApp(
  connection: Connection,
  ...phoneNumbers: string[]
): Promise<{ jid: string; exists: boolean }[] | undefined> {
  const usync = new USyncQuery().withContactProtocol()
  for (const text of phoneNumbers) {
    if (isLidUser(text)) connection.logger.warn('LIDs are not supported with onWhatsApp')
    else usync.withUser(new USyncUser().withPhone(phoneOf(text)))
  }
  if (!usync.users.length) return []

  const result = await executeUSyncQuery(connection, usync)
  return result?.list.filter(({ contact }) => contact).map(({ id }) => ({ jid: id, exists: true }))
}

/** Takes a number with or without "+", or a JID with or without a device. */
const phoneOf = (text: string) => `+${text.replace('+', '').replace(/[@:].*/s, '')}`

/** Despite its name, looks up the LIDs of PN JIDs. Users for whom the server returns none are omitted. */
export async function pnFromLIDUSync(connection: Connection, jids: string[]): Promise<LIDMapping[]> {
  const usync = new USyncQuery().withLIDProtocol().withContext('background')
  for (const jid of jids) {
    if (isLidUser(jid)) connection.logger.warn('LID user found in LID fetch call')
    else usync.withUser(new USyncUser().withId(jid))
  }
  if (!usync.users.length) return []

  const result = await executeUSyncQuery(connection, usync)
  return result?.list.flatMap(({ id, lid }) => (lid ? [{ pn: id, lid }] : [])) ?? []
}

/** Delivers an encoded metrics buffer. */
export const sendWAMBuffer = (connection: Connection, metrics: Uint8Array): Promise<BinaryNode | undefined> =>
  query(connection, {
    tag: 'iq',
    attrs: { to: USER_SERVER_JID, id: generateMessageTag(connection), xmlns: 'w:stats' },
    content: [{ tag: 'add', attrs: { t: Math.round(Date.now() / 1000).toString() }, content: metrics }],
  })

/** Fetches the account's restriction on messaging new contacts, and emits it in "connection.update". */
export async function fetchAccountReachoutTimelock(connection: Connection): Promise<ReachoutTimelock> {
  const path = XWAPaths.xwa2_fetch_account_reachout_timelock
  const lock = await queryGateway<ReachoutTimelockPayload | null>(connection, {}, QueryIds.REACHOUT_TIMELOCK, path)
  const endsAt = Number(lock?.time_enforcement_ends)
  const reachoutTimeLock = {
    isActive: !!lock?.is_active,
    timeEnforcementEnds: endsAt ? new Date(endsAt * 1000) : undefined,
    enforcementType: lock?.enforcement_type ?? ReachoutTimelockEnforcementType.DEFAULT,
  }
  emit(connection, 'connection.update', { reachoutTimeLock })
  return reachoutTimeLock
}

/** The account's quota of new chats, as the server returns it. */
export function fetchNewChatMessageCap(connection: Connection): Promise<unknown> {
  const variables = { input: { type: 'INDIVIDUAL_NEW_CHAT_MSG' } }
  return queryGateway(connection, variables, QueryIds.MESSAGE_CAPPING_INFO, XWAPaths.xwa2_message_capping_info)
}

const queryGateway = <T>(connection: Connection, variables: Record<string, unknown>, queryId: string, path: string) =>
  executeWMexQuery<T>(
    variables,
    queryId,
    path,
    node => query(connection, node),
    () => generateMessageTag(connection),
  )
