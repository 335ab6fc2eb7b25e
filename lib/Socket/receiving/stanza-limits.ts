import { makeQuota } from '../../Utils/common/quota'
import { isJidBroadcast, isJidGroup, jidNormalizedUser } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'

/** Real ids have a few dozen characters. Bounded because they become cache keys and appear in logs. */
const MAX_ID_LENGTH = 128

export const isOverlongId = (id: string | undefined): boolean => !!id && id.length > MAX_ID_LENGTH

/** The sending device. `participant` is trusted only in groups and broadcasts. */
export const authorOf = ({ from, participant }: { from?: string | null; participant?: string | null }): string =>
  ((isJidGroup(from) || isJidBroadcast(from)) && participant) || from || ''

/** The sender's PN and LID, as far as the stanza names them: both share one session. */
export const addressesOfSender = ({ attrs }: BinaryNode): string[] =>
  [authorOf(attrs), attrs.participant_pn || attrs.participant_lid || attrs.sender_pn || attrs.sender_lid]
    .filter(jid => !!jid)
    .map(jidNormalizedUser)

/**
 * For messages, and as much again for all other stanzas. Room for about 6,000 text messages from one sender, and 18,000
 * in all.
 */
const QUOTA_BYTES = 24 * 2 ** 20
/** With more than this queued in all, quotas apply even while the queue drains. */
const ENFORCE_ABOVE_BYTES = 2 * QUOTA_BYTES
/** What a sender may always have queued, however much others have. */
const GUARANTEED_BYTES = 64 * 1024
/** Estimated memory per stanza and per node, on top of their strings and bytes. */
const STANZA_OVERHEAD = 512
const NODE_OVERHEAD = 256

export type QueueQuota = ReturnType<typeof makeQueueQuota>

/**
 * Bounds the memory of queued stanzas. All are counted, but refused only above `ENFORCE_ABOVE_BYTES`, or while messages
 * of this sender are held up: a backlog that can be decrypted drains by itself, unless it arrives faster. A flooding
 * sender exhausts only their own quota. Messages are slow and have a separate quota, so they can't crowd out receipts,
 * notifications and calls.
 */
export function makeQueueQuota(areHeldUp: (sender: string[]) => boolean) {
  const [messages, others] = [makeQuota(QUOTA_BYTES), makeQuota(QUOTA_BYTES)]
  /**
   * Senders of whom a message was refused. Their later ones are refused too, and wait for the next connection:
   * overtaking it could discard its key, and it would be nacked as a duplicate when it is redelivered.
   */
  const refusedSenders = new Set<string>()
  const shareOf = (node: BinaryNode) =>
    [jidNormalizedUser(authorOf(node.attrs)), STANZA_OVERHEAD + sizeOf(node)] as const

  return {
    /** Returns the release function to call once the stanza is handled, or `undefined` if it is refused. */
    take(node: BinaryNode): (() => void) | undefined {
      const share = shareOf(node)
      const addresses = addressesOfSender(node)
      const isLimited = areHeldUp(addresses) || messages.total + others.total > ENFORCE_ABOVE_BYTES
      const guaranteed = isLimited ? GUARANTEED_BYTES : Number.POSITIVE_INFINITY
      if (node.tag !== 'message') return others.take(...share, guaranteed)
      const wouldOvertake = addresses.some(address => refusedSenders.has(address))
      const release = wouldOvertake ? undefined : messages.take(...share, guaranteed)
      if (!release) for (const address of addresses) refusedSenders.add(address)
      return release
    },
    /** Counts a message that now waits for the storage, and is no longer in the queue. It is never refused. */
    retain: (node: BinaryNode): (() => void) => messages.take(...shareOf(node), Number.POSITIVE_INFINITY)!,
  }
}

function sizeOf({ tag, attrs, content = [] }: BinaryNode): number {
  let size = NODE_OVERHEAD + tag.length
  for (const name in attrs) size += name.length + (attrs[name]?.length ?? 0)
  return Array.isArray(content) ? content.reduce((sum, child) => sum + sizeOf(child), size) : size + content.length
}
