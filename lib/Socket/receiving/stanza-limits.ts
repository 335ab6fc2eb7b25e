import { LRUCache } from 'lru-cache'
import { makeQuota } from '../../Utils/common/quota'
import { isJidBroadcast, isJidGroup, jidNormalizedUser } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'

/** Real ids have a few dozen characters. Bounded because they become cache keys and appear in logs. */
const MAX_ID_LENGTH = 128

export const isOverlongId = (id: string | undefined): boolean => !!id && id.length > MAX_ID_LENGTH

/** The sending device. `participant` is trusted only in groups and broadcasts. */
export const authorOf = ({ from, participant }: { from?: string | null; participant?: string | null }): string =>
  ((isJidGroup(from) || isJidBroadcast(from)) && participant) || from || ''

/** Room for about 6,000 text messages from one sender, and 18,000 in all. */
const WAITING_BYTES = 24 * 2 ** 20
/** Estimated memory per stanza and per node, on top of their strings and bytes. */
const STANZA_OVERHEAD = 512
const NODE_OVERHEAD = 256
/**
 * A message that overtakes unanswered ones leaves their keys as skipped keys, of which a chain keeps 2,000. Beyond that
 * they would be nacked as duplicates when they are redelivered. Half of it, because a sender has two addresses.
 */
const MAX_UNANSWERED_MESSAGES = 1000

/**
 * Bounds the memory of stanzas awaiting their handler. A flooding sender exhausts only their own share. Messages are
 * slow and have a separate quota, so they can't crowd out receipts, notifications and calls.
 */
export function makeWaitingRoom() {
  const [messages, others] = [makeQuota(WAITING_BYTES), makeQuota(WAITING_BYTES)]
  /** By sender. Once it reaches the limit, all their messages wait for the next connection. */
  const unanswered = new LRUCache<string, number>({ max: 1000 })
  return {
    /** Returns the release function to call once the stanza is handled, or `undefined` if it is over quota. */
    admit(node: BinaryNode): (() => void) | undefined {
      const sender = jidNormalizedUser(authorOf(node.attrs))
      const size = STANZA_OVERHEAD + sizeOf(node)
      if (node.tag !== 'message') return others.take(sender, size)
      const count = unanswered.get(sender) ?? 0
      const release = count < MAX_UNANSWERED_MESSAGES ? messages.take(sender, size) : undefined
      if (!release) unanswered.set(sender, count + 1)
      return release
    },
  }
}

function sizeOf({ tag, attrs, content = [] }: BinaryNode): number {
  let size = NODE_OVERHEAD + tag.length
  for (const name in attrs) size += name.length + (attrs[name]?.length ?? 0)
  return Array.isArray(content) ? content.reduce((sum, child) => sum + sizeOf(child), size) : size + content.length
}
