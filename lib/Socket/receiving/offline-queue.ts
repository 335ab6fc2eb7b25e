import type { BinaryNode } from '../../WABinary/types'

interface OfflineNodeTools {
  isWsOpen(): boolean
  onUnexpectedError(error: unknown, context: string): void
  yieldToEventLoop(): Promise<unknown>
}

/**
 * Processes the offline queue one stanza at a time, in arrival order, while the WebSocket is open. What is left stays
 * unacked and is redelivered. Yields to the event loop after each batch.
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
      // In the same tick as the last loop check, so that the next enqueue starts a new drain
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
