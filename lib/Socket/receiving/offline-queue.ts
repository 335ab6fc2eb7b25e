import type { BinaryNode } from '../../WABinary/types'

interface OfflineNodeTools {
  isWsOpen(): boolean
  onUnexpectedError(error: unknown, context: string): void
  /** Completes on the next turn of the event loop. */
  yieldToEventLoop(): Promise<unknown>
}

/**
 * Works off what the service had held for this device: one stanza at a time in the order of arrival, for as long as the
 * link is open. Whatever is left then was not acknowledged and comes again. Everything else gets a turn in between.
 */
export function makeOfflineNodeProcessor<Kind extends string>(
  handlers: Record<Kind, (node: BinaryNode) => Promise<void>>,
  { isWsOpen, onUnexpectedError, yieldToEventLoop }: OfflineNodeTools,
  batchSize = 10,
) {
  const waiting: { kind: Kind; node: BinaryNode; onHandled?: () => void }[] = []
  let isDraining = false

  async function drain(): Promise<void> {
    isDraining = true
    try {
      for (let handled = 1; waiting.length && isWsOpen(); handled++) {
        const { kind, node, onHandled } = waiting.shift()!
        await handlers[kind](node).catch(error => onUnexpectedError(error, `processing offline ${kind}`))
        onHandled?.()
        if (handled % batchSize === 0) await yieldToEventLoop()
      }
    } finally {
      // In the step that found nothing more to do: what comes next starts a new drain
      isDraining = false
    }
  }

  return {
    enqueue(kind: Kind, node: BinaryNode, onHandled?: () => void): void {
      waiting.push({ kind, node, onHandled })
      if (!isDraining) drain().catch(error => onUnexpectedError(error, 'processing offline nodes'))
    },
  }
}
