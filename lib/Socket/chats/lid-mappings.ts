import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import type { LIDMapping } from '../../Types/events'
import type { ChatsState } from './state'

/**
 * Stores the pair of every "lid-mapping.update". A sync emits thousands at once: they queue here and not in the store,
 * where the first message to a new contact, whose mapping must be stored too, would wait behind all of them.
 */
export function keepLIDMappings({ core, config }: Pick<ChatsState, 'core' | 'config'>): void {
  /** Cleared only when fully drained, so a non-empty queue means that a drain is running. */
  const queue: LIDMapping[] = []

  async function store({ lid, pn }: LIDMapping): Promise<void> {
    try {
      await core.signalRepository.lidMapping.storeLIDPNMappings([{ lid, pn }])
    } catch (error) {
      config.logger.warn({ lid, pn, error }, 'Failed to store LID-PN mapping')
    }
  }

  async function drain(): Promise<void> {
    // The iterator also visits entries that are pushed meanwhile
    for (const mapping of queue) {
      if (core.ended.aborted) break
      await store(mapping)
      await yieldToEventLoop()
    }
    queue.length = 0
  }

  core.ev.on('lid-mapping.update', mapping => {
    queue.push(mapping)
    if (queue.length === 1) drain()
  })
}
