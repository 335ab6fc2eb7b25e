import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import type { LIDMapping } from '../../Types/events'
import type { ChatsState } from './state'

/**
 * Stores the pair of every "lid-mapping.update". A sync emits thousands at once: they queue here and not in the store,
 * where the first message to a new contact, whose mapping must be stored too, would wait behind all of them.
 */
export function persistLIDMappings({ core, config }: ChatsState): void {
  /** A pair leaves it only once it is stored, so a non-empty queue means that a drain is running. */
  const queue: LIDMapping[] = []
  let draining: Promise<void> | undefined

  async function store(pairs: LIDMapping[]): Promise<void> {
    try {
      await core.signalRepository.lidMapping.storeLIDPNMappings(pairs)
    } catch (error) {
      config.logger.warn({ ...pairs[0], error }, 'Failed to store LID-PN mapping')
    }
  }

  async function drain(): Promise<void> {
    while (queue.length) {
      // Once the socket has ended the rest go in one write: the sync that brought them is committed, and not repeated
      const pairs = queue.slice(0, core.ended.aborted ? queue.length : 1)
      await store(pairs)
      await yieldToEventLoop()
      queue.splice(0, pairs.length)
    }
  }

  core.ev.on('lid-mapping.update', mapping => {
    queue.push(mapping)
    if (queue.length === 1) draining = drain()
  })
  core.registerSocketEndHandler(() => draining)
}
