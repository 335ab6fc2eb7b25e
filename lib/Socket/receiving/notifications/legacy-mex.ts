/*
 * Reads mex notifications about newsletters and linked profiles, and emits an event for each
 * usable update. The payload is found in one of several child nodes, parsed as JSON, and brought
 * from either of its two forms to one operation name and one list of updates. A switch on the
 * operation then emits the events. Malformed input is logged and dropped instead of thrown, so the
 * caller can go on to acknowledge it.
 */
import type { LIDMapping } from '../../../Types/events'
import { getAllBinaryNodeChildren, getBinaryNodeChild } from '../../../WABinary/generic-utils'
import type { BinaryNode } from '../../../WABinary/types'
import { emit } from '../../emit'
import type { ReachoutTimelockPayload } from '../../mex'
import { outlineOf } from '../stanza-outline'
import type { ReceivingState } from '../state'

/** A mex notification's JSON payload. The legacy form has `operation` and `updates`, the newer one `data`. */
export interface MexDocument {
  operation?: string
  updates?: Update[]
  errors?: unknown[]
  data?: MexData | null
}

export interface MexData {
  xwa2_notify_account_reachout_timelock?: ReachoutTimelockPayload
  xwa2_notify_new_chat_messages_capping_info_update?: Record<string, unknown>
  xwa2_notify_linked_profiles?: Update
}

interface Update {
  /** The newsletter's JID, or the LID that the profiles were linked to. */
  jid?: string
  user?: string
  settings?: Record<string, unknown>
  /**
   * An entry is either the address itself or an object that holds it under `pn` or `jid`.
   */
  added_profiles?: (string | { pn?: string; jid?: string })[]
}

/**
 * Throws on invalid JSON and on a bare value such as null or 5, so callers must catch. The fields
 * inside are not checked, and their declared types are only what is expected.
 */
export function readMexDocument(content: BinaryNode['content']): MexDocument {
  const document: unknown = JSON.parse(Buffer.from(content as Uint8Array).toString())
  if (typeof document !== 'object' || !document) throw new Error('not a document')
  return document
}

/** Handles newsletter updates and linked-profile (LID mapping) updates. */
export async function handleLegacyMexNewsletterNotification(
  receiving: ReceivingState,
  node: BinaryNode,
): Promise<undefined> {
  const { logger } = receiving.config
  const legacy = getBinaryNodeChild(node, 'mex')
  // A `mex` child with content wins, then `update`, then whichever child comes first.
  const payload = legacy?.content ? legacy : (getBinaryNodeChild(node, 'update') ?? getAllBinaryNodeChildren(node)[0])
  if (!payload?.content) return void logger.warn({ node: outlineOf(node) }, 'invalid mex newsletter notification')
  // An array means child nodes where JSON bytes are expected.
  if (Array.isArray(payload.content)) {
    return void logger.warn({ payloadNode: outlineOf(payload) }, 'invalid mex newsletter notification payload format')
  }

  let document: MexDocument
  try {
    document = readMexDocument(payload.content)
  } catch (err) {
    return void logger.error({ err, node: outlineOf(node) }, 'failed to parse mex newsletter notification')
  }
  const linked = document.data?.xwa2_notify_linked_profiles
  // The newer form has no `operation` or `updates` of its own, so the name comes from the node's
  // attribute and the single linked-profiles object becomes a list of one. The defaults replace
  // only undefined: a null `updates` stays null and is turned away below.
  const { operation = payload.attrs.op_name, updates = linked && [linked] } = document
  if (!operation || !Array.isArray(updates)) {
    return void logger.warn({ operation }, 'invalid mex newsletter notification content')
  }
  logger.info({ operation, updates: updates.length }, 'got mex newsletter notification')
  // Null entries are dropped here because the loops in `emitUpdates` destructure each update,
  // which would throw on null.
  await emitUpdates(receiving, operation, updates.filter(Boolean), node.attrs.from ?? '')
}

async function emitUpdates(
  { inner, config }: ReceivingState,
  operation: string,
  updates: Update[],
  author: string,
): Promise<void> {
  switch (operation) {
    case 'NotificationNewsletterUpdate':
      for (const { jid: id, settings: update } of updates) {
        // An update without a newsletter or with empty settings changes nothing, so it emits no
        // event.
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
      for (const update of updates) {
        const pairs = linkedProfiles(update)
        for (const pair of pairs) emit(inner, 'lid-mapping.update', pair)
        // Awaited, so the mappings are stored before the notification is acknowledged.
        await inner.signalRepository.lidMapping.storeLIDPNMappings(pairs)
      }
      break
    default:
      config.logger.info({ operation }, 'unhandled mex newsletter notification')
  }
}

function linkedProfiles({ jid: lid, added_profiles: profiles }: Update): LIDMapping[] {
  if (!Array.isArray(profiles)) return []
  return profiles.flatMap(profile => {
    const pn = typeof profile === 'string' ? profile : (profile?.pn ?? profile?.jid)
    return isAddress(lid) && isAddress(pn) ? [{ lid, pn }] : []
  })
}

const isAddress = (value: unknown): value is string => typeof value === 'string' && !!value
