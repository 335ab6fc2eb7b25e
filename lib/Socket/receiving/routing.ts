import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { NACK_REASONS } from '../../Utils/incoming/stanza-errors'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { reportErrors } from '../emit'
import { acknowledge } from './acks'
import { handleBadAck } from './bad-acks'
import { handleCall } from './calls'
import { handleMessage } from './messages'
import { handleNotification } from './notifications'
import { makeOfflineNodeProcessor } from './offline-queue'
import { chatOfReceipt, handleReceipt } from './receipts'
import { authorOf, isOverlongId } from './stanza-limits'
import type { ReceivingState } from './state'

/**
 * Routes messages, calls, receipts and notifications to their handlers: offline stanzas through the offline queue, live
 * ones at once.
 */
export function routeStanzas(receiving: ReceivingState): void {
  const { ws, onUnexpectedError } = receiving.inner
  const { logger } = receiving.config
  const handlers = {
    message: (node: BinaryNode) => handleMessage(receiving, node),
    call: (node: BinaryNode) => handleCall(receiving, node),
    receipt: (node: BinaryNode) => handleReceipt(receiving, node),
    notification: (node: BinaryNode) => handleNotification(receiving, node),
  }
  type Kind = keyof typeof handlers
  const offline = makeOfflineNodeProcessor(handlers, { isWsOpen: () => ws.isOpen, onUnexpectedError, yieldToEventLoop })
  /** Each sender device's last message in the offline queue. */
  const lastQueued = new Map<string, BinaryNode>()

  async function processNode(kind: Kind, node: BinaryNode, context: string): Promise<void> {
    const { id, from } = node.attrs
    if (isOverlongId(id)) logger.warn({ kind, from }, 'refused a stanza with an overlong id')
    if (isOverlongId(id) || isIgnored(receiving, node)) {
      return acknowledge(receiving, node, kind === 'message' ? NACK_REASONS.UnhandledError : undefined)
    }
    const release = receiving.queueQuota.take(node)
    // Without an ack the service keeps it, and delivers it again on the next connection
    if (!release) return logger.warn({ kind, from, id }, 'too many stanzas are waiting, left one unanswered')

    // A live message queues behind its sender's offline ones: overtaking them could discard the keys that they need
    if (node.attrs.offline || (kind === 'message' && lastQueued.has(authorOf(node.attrs)))) enqueue(kind, node, release)
    else await processNodeWithBuffer(receiving, node, context, handlers[kind]).finally(release)
  }

  function enqueue(kind: Kind, node: BinaryNode, release: () => void): void {
    const author = authorOf(node.attrs)
    if (kind === 'message') lastQueued.set(author, node)
    offline.enqueue(kind, node, () => {
      if (lastQueued.get(author) === node) lastQueued.delete(author)
      release()
    })
  }

  ws.on('CB:message', (node: BinaryNode) => processNode('message', node, 'processing message'))
  ws.on('CB:call', (node: BinaryNode) => processNode('call', node, 'handling call'))
  ws.on('CB:receipt', (node: BinaryNode) => processNode('receipt', node, 'handling receipt'))
  ws.on('CB:notification', (node: BinaryNode) => processNode('notification', node, 'handling notification'))
  ws.on('CB:ack,class:message', (node: BinaryNode) => {
    handleBadAck(receiving, node).catch(error => onUnexpectedError(error, 'handling bad ack'))
  })
}

function isIgnored(receiving: ReceivingState, node: BinaryNode): boolean {
  const jid = node.tag === 'receipt' ? chatOfReceipt(receiving, node) : node.attrs.from
  return !!jid && jid !== USER_SERVER_JID && !!receiving.config.shouldIgnoreJid(jid)
}

/** Buffers the events that a stanza causes and flushes them as one batch. */
async function processNodeWithBuffer(
  { inner }: ReceivingState,
  node: BinaryNode,
  context: string,
  handle: (node: BinaryNode) => Promise<void>,
): Promise<void> {
  inner.ev.buffer()
  await handle(node).catch(error => inner.onUnexpectedError(error, context))
  reportErrors(inner, 'delivering events', () => inner.ev.flush())
}
