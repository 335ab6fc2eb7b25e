import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { NACK_REASONS } from '../../Utils/incoming/stanza-errors'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { acknowledge } from './acks'
import { handleBadAck } from './bad-acks'
import { handleCall } from './calls'
import { handleMessage } from './messages'
import { handleNotification } from './notifications'
import { makeOfflineNodeProcessor } from './offline-queue'
import { chatOfReceipt, handleReceipt } from './receipts'
import type { ReceivingState } from './state'

/**
 * Takes everything that the service delivers to its handler: what it had held for us one after the other, and what
 * happens now at once.
 */
export function routeStanzas(receiving: ReceivingState): void {
  const { ws, onUnexpectedError } = receiving.inner
  const handlers = {
    message: (node: BinaryNode) => handleMessage(receiving, node),
    call: (node: BinaryNode) => handleCall(receiving, node),
    receipt: (node: BinaryNode) => handleReceipt(receiving, node),
    notification: (node: BinaryNode) => handleNotification(receiving, node),
  }
  type Kind = keyof typeof handlers
  const offline = makeOfflineNodeProcessor(handlers, { isWsOpen: () => ws.isOpen, onUnexpectedError, yieldToEventLoop })

  async function processNode(kind: Kind, node: BinaryNode, context: string): Promise<void> {
    if (isIgnored(receiving, node)) {
      await acknowledge(receiving, node, kind === 'message' ? NACK_REASONS.UnhandledError : undefined)
    } else if (node.attrs.offline) {
      offline.enqueue(kind, node)
    } else {
      await processNodeWithBuffer(receiving, node, context, handlers[kind])
    }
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

/** The app hears of everything that follows from the stanza in one go. */
async function processNodeWithBuffer(
  { inner: { ev, onUnexpectedError } }: ReceivingState,
  node: BinaryNode,
  context: string,
  handle: (node: BinaryNode) => Promise<void>,
): Promise<void> {
  ev.buffer()
  await handle(node).catch(error => onUnexpectedError(error, context))
  try {
    ev.flush()
  } catch (error) {
    onUnexpectedError(error, 'delivering events')
  }
}
