import type { Logger } from '../../Types/logger'
import type { makeMutex } from '../../Utils/common/make-mutex'
import { makeQuota } from '../../Utils/common/quota'
import { pause } from '../../Utils/common/waiting'
import { isStoreError } from '../../Utils/keys/key-store'
import type { BinaryNode } from '../../WABinary/types'
import { addressesOfSender, GUARANTEED_BYTES, sizeOf } from './stanza-limits'

/** One sender's messages, in the order of their arrival. */
interface Queue {
  /** The sender's PN and LID. */
  addresses: string[]
  messages: { attempt: () => Promise<void>; release: () => void }[]
  /** One was dropped for lack of memory, and so are all that follow. */
  isClosed: boolean
}

interface Tools extends ReturnType<typeof makeMutex> {
  ended: AbortSignal
  retryDelayMs: number
  logger: Logger
  onUnexpectedError(error: unknown, context: string): void
}

const QUOTA_BYTES = 6 * 2 ** 20

export type UnstoredMessages = ReturnType<typeof makeUnstoredMessages>

/**
 * Received messages that can't be stored, as on a full storage, wait here until they can. They stay unanswered: if the
 * socket ends first, or memory is short, the service delivers them again at the next login.
 */
export function makeUnstoredMessages({ mutex, ended, retryDelayMs, logger, onUnexpectedError }: Tools) {
  const queues = new Map<string, Queue>()
  const quota = makeQuota(QUOTA_BYTES)
  let isRetrying = false

  function keep(queue: Queue, node: BinaryNode, attempt: () => Promise<void>): void {
    const release = queue.isClosed ? undefined : quota.take(queue.addresses[0] ?? '', sizeOf(node), GUARANTEED_BYTES)
    if (release) queue.messages.push({ attempt, release })
    else queue.isClosed = true
    logger.warn({ id: node.attrs.id, isKept: !!release }, 'a message stays unanswered, as the key store fails')
    for (const address of queue.addresses) queues.set(address, queue)
    if (!isRetrying) void retry()
  }

  const queueOf = (node: BinaryNode) =>
    addressesOfSender(node)
      .map(address => queues.get(address))
      .find(queue => queue)

  const waiting = () => [...new Set(queues.values())].filter(({ messages }) => messages.length)

  /** One failure ends the round, since the others would fail too. The next round begins with another sender. */
  async function retry(): Promise<void> {
    isRetrying = true
    while (waiting().length && (await pause(retryDelayMs, ended))) {
      for (const queue of waiting()) if (!(await deliverAll(queue))) break
    }
    isRetrying = false
  }

  /** Returns `false` if the key store still fails. */
  async function deliverAll(queue: Queue): Promise<boolean> {
    const { addresses, messages } = queue
    for (let next = messages[0]; next; next = messages[0]) {
      try {
        await mutex(next.attempt)
      } catch (error) {
        if (isStoreError(error)) {
          // To the end of the map
          for (const address of addresses) if (queues.delete(address)) queues.set(address, queue)
          return false
        }
        onUnexpectedError(error, 'processing message')
      }
      messages.shift()
      next.release()
    }
    if (!queue.isClosed) for (const address of addresses) queues.delete(address)
    return true
  }

  return {
    /**
     * Delivers a message, or keeps it if the key store fails. The sender's next ones then wait behind it, as they could
     * replace or discard what it needs. Others' don't.
     */
    deliver: (node: BinaryNode, attempt: () => Promise<void>): Promise<void> =>
      mutex(async () => {
        const queue = queues.size ? queueOf(node) : undefined
        if (queue) return keep(queue, node, attempt)
        try {
          await attempt()
        } catch (error) {
          if (!isStoreError(error)) throw error
          keep({ addresses: addressesOfSender(node), messages: [], isClosed: false }, node, attempt)
        }
      }),
  }
}
