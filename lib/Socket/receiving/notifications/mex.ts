/*
 * Dispatches mex notifications by the operation named on their `update` child. Two account-wide
 * operations, the reachout timelock and the message cap, are handled here and become events.
 * Newsletter and linked-profile operations go to the legacy handler, which parses the node again
 * because it may prefer another child. A notification without an operation name goes there
 * directly, before anything is parsed. Bad JSON, reported errors and missing data end the handling
 * with a log entry.
 */
import { TimeMs } from '../../../Defaults/constants'
import { ReachoutTimelockEnforcementType } from '../../../Types/connection'
import { getBinaryNodeChild } from '../../../WABinary/generic-utils'
import type { BinaryNode } from '../../../WABinary/types'
import { emit } from '../../emit'
import { outlineOf } from '../stanza-outline'
import type { ReceivingState } from '../state'
import { handleLegacyMexNewsletterNotification, type MexData, type MexDocument, readMexDocument } from './legacy-mex'

/** Operations that the legacy handler reads, preferring a legacy `mex` child to the `update` one. */
const NEWSLETTER_OPERATIONS: ReadonlySet<string> = new Set([
  'NotificationNewsletterUpdate',
  'NotificationLinkedProfilesUpdates',
  'NotificationNewsletterAdminPromote',
  'NotificationNewsletterAdminDemote',
  'NotificationNewsletterUserSettingChange',
  'NotificationNewsletterJoin',
  'NotificationNewsletterLeave',
  'NotificationNewsletterStateChange',
  'NotificationNewsletterAdminMetadataUpdate',
  'NotificationNewsletterOwnerUpdate',
  'NotificationNewsletterAdminInviteRevoke',
  'NotificationNewsletterWamoSubStatusChange',
  'NotificationNewsletterBlockUser',
  'NotificationNewsletterPaidPartnership',
  'NotificationNewsletterMilestone',
  'NewsletterResponseStateUpdate',
])

/** GraphQL notifications: account restrictions and some newsletter updates. */
export async function handleMexNotification(receiving: ReceivingState, node: BinaryNode): Promise<undefined> {
  const { logger } = receiving.config
  const update = getBinaryNodeChild(node, 'update')
  const opName = update?.attrs.op_name
  if (!update || !opName) {
    if (update) logger.warn({ node: outlineOf(node) }, 'mex notification missing op_name, fallback to legacy')
    // The legacy handler can still find the operation inside the JSON document, so a missing name
    // here is not final.
    return handleLegacyMexNewsletterNotification(receiving, node)
  }

  let document: MexDocument
  try {
    document = readMexDocument(update.content)
  } catch (err) {
    return void logger.error({ err, opName }, 'failed to parse mex notification JSON')
  }
  const { errors, data } = document
  // Errors outrank data: a document with both is dropped whole, so partial data never reaches an
  // event.
  if (errors?.length) return void logger.warn({ errors, opName }, 'mex notification has GQL errors')
  // An empty object passes this check. A newsletter update with `{"data":{}}` still reaches the
  // legacy handler, which then reads the `mex` child beside it.
  if (!data) return void logger.warn({ opName }, 'mex notification has null data')

  logger.debug({ opName }, 'processing mex notification')
  if (opName === 'NotificationUserReachoutTimelockUpdate') handleReachoutTimelockNotification(receiving, data)
  else if (opName === 'MessageCappingInfoNotification') handleMessageCappingNotification(receiving, data)
  else if (NEWSLETTER_OPERATIONS.has(opName)) await handleLegacyMexNewsletterNotification(receiving, node)
  else logger.debug({ opName }, 'unhandled mex notification')
}

/**
 * Typed as a set of unknown so that `has` accepts any value from the server without a cast.
 */
const ENFORCEMENT_TYPE_VALUES: ReadonlySet<unknown> = new Set(Object.values(ReachoutTimelockEnforcementType))

const isValidEnforcementType = (value: unknown): value is ReachoutTimelockEnforcementType =>
  ENFORCEMENT_TYPE_VALUES.has(value)

/** The restriction on messaging new contacts was set or lifted. */
function handleReachoutTimelockNotification({ inner, config }: ReceivingState, data: MexData): void {
  const { logger } = config
  const timelock = data.xwa2_notify_account_reachout_timelock
  if (!timelock) {
    logger.warn('reachout timelock notification missing payload')
    return
  }
  const { is_active, time_enforcement_ends: ends, enforcement_type } = timelock
  const { DEFAULT } = ReachoutTimelockEnforcementType
  // Lifting the restriction emits no end time and resets the type to the default, whatever type
  // the payload names.
  if (!is_active) {
    logger.info('reachout timelock restriction lifted')
    emit(inner, 'connection.update', { reachoutTimeLock: { isActive: false, enforcementType: DEFAULT } })
    return
  }
  // The server gives seconds and Date takes milliseconds: '1800000000' becomes 18e11. Without an
  // end time the restriction is taken to last one minute from now.
  const timeEnforcementEnds = new Date(ends ? Number(ends) * 1000 : Date.now() + TimeMs.Minute)
  // A type that the enum doesn't know falls back to the default, so listeners receive only known
  // values.
  const enforcementType = isValidEnforcementType(enforcement_type) ? enforcement_type : DEFAULT
  logger.info({ enforcementType, timeEnforcementEnds }, 'reachout timelock restriction set')
  emit(inner, 'connection.update', { reachoutTimeLock: { isActive: true, timeEnforcementEnds, enforcementType } })
}

/** Emits the account's quota of new chats, as the server sent it. */
function handleMessageCappingNotification({ inner, config }: ReceivingState, data: MexData): void {
  // The payload is passed on unchecked, with the server's own field names such as `total_quota`
  // and `used_quota`.
  const payload = data.xwa2_notify_new_chat_messages_capping_info_update
  if (payload) {
    config.logger.info('received message capping update')
    emit(inner, 'message-capping.update', payload)
  } else {
    config.logger.warn('message capping notification missing payload')
  }
}
