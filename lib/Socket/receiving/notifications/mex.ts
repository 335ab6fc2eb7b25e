import { TimeMs } from '../../../Defaults/constants'
import { ReachoutTimelockEnforcementType } from '../../../Types/connection'
import { binaryNodeToString, getAllBinaryNodeChildren, getBinaryNodeChild } from '../../../WABinary/generic-utils'
import type { BinaryNode } from '../../../WABinary/types'
import { emit } from '../../emit'
import type { ReceivingState } from '../state'

/** News as a JSON document. The older form names its operation and lists `updates`, the newer one has `data`. */
interface Document {
  operation?: string
  updates?: Update[]
  errors?: unknown[]
  data?: {
    xwa2_notify_account_reachout_timelock?: ReachoutTimelockNews
    xwa2_notify_new_chat_messages_capping_info_update?: Record<string, unknown>
    xwa2_notify_linked_profiles?: Update
  } | null
}

interface Update {
  /** The newsletter, or the LID of whoever has linked profiles. */
  jid?: string
  user?: string
  settings?: Record<string, unknown>
  added_profiles?: (string | { pn?: string; jid?: string })[]
}

interface ReachoutTimelockNews {
  is_active?: boolean
  /** Seconds. */
  time_enforcement_ends?: string
  enforcement_type?: string
}

/** Restrictions of the account, and some of what happens in newsletters. */
export function onMex(receiving: ReceivingState, node: BinaryNode): undefined {
  const { logger } = receiving.config
  const older = getBinaryNodeChild(node, 'mex')
  const payload = older?.content ? older : (getBinaryNodeChild(node, 'update') ?? getAllBinaryNodeChildren(node)[0])
  if (!payload?.content || Array.isArray(payload.content)) {
    return void logger.warn({ node: binaryNodeToString(node) }, 'mex notification without a document')
  }
  const document: Document = JSON.parse(Buffer.from(payload.content as Uint8Array).toString())
  const operation = document.operation ?? payload.attrs.op_name
  logger.info({ operation, errors: document.errors }, 'got mex notification')
  if (!document.errors?.length) tellNews(receiving, operation, document, node.attrs.from ?? '')
}

function tellNews(
  { inner, config }: ReceivingState,
  operation: string | undefined,
  { data, updates = data?.xwa2_notify_linked_profiles ? [data.xwa2_notify_linked_profiles] : [] }: Document,
  author: string,
): void {
  switch (operation) {
    case 'NotificationUserReachoutTimelockUpdate': {
      const news = data?.xwa2_notify_account_reachout_timelock
      if (news) emit(inner, 'connection.update', { reachoutTimeLock: readTimelock(news) })
      break
    }
    case 'MessageCappingInfoNotification': {
      const news = data?.xwa2_notify_new_chat_messages_capping_info_update
      if (news) emit(inner, 'message-capping.update', news)
      break
    }
    case 'NotificationNewsletterUpdate':
      for (const { jid: id, settings: update } of updates) {
        if (id && update && Object.keys(update).length) emit(inner, 'newsletter-settings.update', { id, update })
      }
      break
    case 'NotificationNewsletterAdminPromote':
      for (const { jid: id, user } of updates) {
        const change = { action: 'promote', new_role: 'ADMIN' }
        if (id && user) emit(inner, 'newsletter-participants.update', { id, author, user, ...change })
      }
      break
    case 'NotificationLinkedProfilesUpdates':
      // The chats layer stores what this event tells
      for (const { jid: lid, added_profiles = [] } of updates) {
        for (const profile of added_profiles) {
          const pn = typeof profile === 'string' ? profile : (profile.pn ?? profile.jid)
          if (lid && pn) emit(inner, 'lid-mapping.update', { lid, pn })
        }
      }
      break
    default:
      config.logger.debug({ operation }, 'unhandled mex notification')
  }
}

function readTimelock({ is_active, time_enforcement_ends: ends, enforcement_type }: ReachoutTimelockNews) {
  const { DEFAULT } = ReachoutTimelockEnforcementType
  if (!is_active) return { isActive: false, enforcementType: DEFAULT }
  return {
    isActive: true,
    timeEnforcementEnds: new Date(ends ? Number(ends) * 1000 : Date.now() + TimeMs.Minute),
    enforcementType: enforcement_type || DEFAULT,
  }
}
