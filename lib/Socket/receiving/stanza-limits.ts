import { makeQuota } from '../../Utils/common/quota'
import { isJidBroadcast, isJidGroup, jidNormalizedUser } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'

/** Honest ids have a few dozen characters. They become cache keys and stand in log lines. */
const MAX_ID_LENGTH = 128

export const isOverlongId = (id: string | undefined): boolean => !!id && id.length > MAX_ID_LENGTH

/** The device that wrote a stanza. Outside a group or broadcast, "participant" says nothing about that. */
export const authorOf = ({ from, participant }: { from?: string | null; participant?: string | null }): string =>
  ((isJidGroup(from) || isJidBroadcast(from)) && participant) || from || ''

/** Room for some 6,000 texts from one sender, and 18,000 in all. */
const WAITING_BYTES = 24 * 2 ** 20
/** What a stanza, and each node in it, is charged beside its texts and bytes. */
const STANZA_OVERHEAD = 512
const NODE_OVERHEAD = 256

/**
 * Bounds the memory of the stanzas that wait to be handled. A sender who floods uses up their own share, and messages,
 * which are slow, leave the room of receipts and notifications alone.
 */
export function makeWaitingRoom() {
  const [messages, others] = [makeQuota(WAITING_BYTES), makeQuota(WAITING_BYTES)]
  return {
    /** Gives what is to be called when the stanza has been handled, or nothing when there is no room for it. */
    admit: (node: BinaryNode) =>
      (node.tag === 'message' ? messages : others).take(
        jidNormalizedUser(authorOf(node.attrs)),
        STANZA_OVERHEAD + sizeOf(node),
      ),
  }
}

function sizeOf({ tag, attrs, content = [] }: BinaryNode): number {
  let size = NODE_OVERHEAD + tag.length
  for (const name in attrs) size += name.length + (attrs[name]?.length ?? 0)
  return Array.isArray(content) ? content.reduce((sum, child) => sum + sizeOf(child), size) : size + content.length
}
