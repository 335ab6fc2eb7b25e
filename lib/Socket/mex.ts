import { StatusError } from '../Types/status-error'
import { getBinaryNodeChildString } from '../WABinary/generic-utils'
import { USER_SERVER_JID } from '../WABinary/jid-utils'
import type { BinaryNode } from '../WABinary/types'

/** Ids of persisted GraphQL queries. Strings, because some exceed `Number.MAX_SAFE_INTEGER`. */
export const QueryIds = {
  CREATE: '8823471724422422',
  UPDATE_METADATA: '24250201037901610',
  METADATA: '6563316087068696',
  SUBSCRIBERS: '9783111038412085',
  FOLLOW: '24404358912487870',
  UNFOLLOW: '9767147403369991',
  MUTE: '29766401636284406',
  UNMUTE: '9864994326891137',
  ADMIN_COUNT: '7130823597031706',
  CHANGE_OWNER: '7341777602580933',
  DEMOTE: '6551828931592903',
  DELETE: '30062808666639665',
  REACHOUT_TIMELOCK: '23983697327930364',
  MESSAGE_CAPPING_INFO: '24503548349331633',
} as const

/** The field of the response's `data` that holds each result. */
export const XWAPaths = {
  xwa2_newsletter_create: 'xwa2_newsletter_create',
  xwa2_newsletter_subscribers: 'xwa2_newsletter_subscribers',
  xwa2_newsletter_view: 'xwa2_newsletter_view',
  xwa2_newsletter_metadata: 'xwa2_newsletter',
  xwa2_newsletter_admin_count: 'xwa2_newsletter_admin',
  xwa2_newsletter_mute_v2: 'xwa2_newsletter_mute_v2',
  xwa2_newsletter_unmute_v2: 'xwa2_newsletter_unmute_v2',
  xwa2_newsletter_follow: 'xwa2_newsletter_follow',
  xwa2_newsletter_unfollow: 'xwa2_newsletter_unfollow',
  xwa2_newsletter_join_v2: 'xwa2_newsletter_join_v2',
  xwa2_newsletter_leave_v2: 'xwa2_newsletter_leave_v2',
  xwa2_newsletter_change_owner: 'xwa2_newsletter_change_owner',
  xwa2_newsletter_demote: 'xwa2_newsletter_demote',
  xwa2_newsletter_delete_v2: 'xwa2_newsletter_delete_v2',
  xwa2_fetch_account_reachout_timelock: 'xwa2_fetch_account_reachout_timelock',
  xwa2_message_capping_info: 'xwa2_message_capping_info',
} as const

/** The restriction on messaging new contacts, in a response or a notification. */
export interface ReachoutTimelockPayload {
  is_active?: boolean
  /** Unix seconds; "0" for none. */
  time_enforcement_ends?: string | number
  enforcement_type?: string
}

interface GatewayError {
  message?: string
  extensions?: { error_code?: number }
}

/** Runs a persisted GraphQL query. Returns `data[dataPath]`, or all of `data` if the path is empty. */
export async function executeWMexQuery<T>(
  variables: Record<string, unknown>,
  queryId: string,
  dataPath: string,
  query: (node: BinaryNode) => Promise<BinaryNode | undefined>,
  generateMessageTag: () => string,
): Promise<T> {
  const reply = await query({
    tag: 'iq',
    attrs: { id: generateMessageTag(), type: 'get', to: USER_SERVER_JID, xmlns: 'w:mex' },
    content: [{ tag: 'query', attrs: { query_id: queryId }, content: Buffer.from(JSON.stringify({ variables })) }],
  })
  const text = getBinaryNodeChildString(reply, 'result')
  const document = text === undefined ? undefined : JSON.parse(text)

  const errors: GatewayError[] = document?.errors ?? []
  if (errors.length) {
    const messages = errors.map(({ message }) => message || 'Unknown error').join(', ')
    const statusCode = Number(errors[0]?.extensions?.error_code) || 400
    throw new StatusError(`GraphQL server error: ${messages}`, { statusCode, data: errors[0] })
  }
  const [holder, member] = dataPath ? [document?.data, dataPath] : [document, 'data']
  if (holder instanceof Object && Object.hasOwn(holder, member)) return holder[member]
  throw unexpectedStructure(dataPath, reply)
}

/** The error for a response that has neither errors nor a result at the path. */
export function unexpectedStructure(dataPath: string, reply?: BinaryNode): StatusError {
  const action = dataPath.replace(/^xwa2_/, '').replaceAll('_', ' ')
  return new StatusError(`Failed to ${action}, unexpected response structure.`, { statusCode: 400, data: reply })
}
