import { NACK_REASONS } from '../../Utils/stanza-errors'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { acknowledge } from './acks'
import { handleBadAck } from './bad-acks'
import { handleCall } from './calls'
import { handleMessage } from './messages'
import { handleNotification } from './notifications'
import { makeQueue } from './offline-queue'
import { chatOfReceipt, handleReceipt } from './receipts'
import type { ReceivingState, StanzaHandler } from './state'

const HANDLERS: Record<string, StanzaHandler> = {
  message: handleMessage,
  call: handleCall,
  receipt: handleReceipt,
  notification: handleNotification,
}

/**
 * Takes everything that the service delivers to its handler: what it had held for us one after the other, and what
 * happens now at once.
 */
export function routeStanzas(receiving: ReceivingState): void {
  const { ws } = receiving.inner
  const enqueue = makeQueue(
    (node: BinaryNode) => handle(receiving, node, `processing offline ${node.tag}`),
    () => ws.isOpen,
  )
  async function route(node: BinaryNode): Promise<void> {
    if (isIgnored(receiving, node)) {
      await acknowledge(receiving, node, node.tag === 'message' ? NACK_REASONS.UnhandledError : undefined)
    } else if (node.attrs.offline) {
      enqueue(node)
    } else {
      await handleLive(receiving, node)
    }
  }
  for (const kind of Object.keys(HANDLERS)) ws.on(`CB:${kind}`, route)
  ws.on('CB:ack,class:message', (node: BinaryNode) => handleBadAck(receiving, node))
}

function isIgnored(receiving: ReceivingState, node: BinaryNode): boolean {
  const jid = node.tag === 'receipt' ? chatOfReceipt(receiving, node) : node.attrs.from
  return !!jid && jid !== USER_SERVER_JID && !!receiving.config.shouldIgnoreJid(jid)
}

/** The app hears of everything that follows from the stanza in one go. */
async function handleLive(receiving: ReceivingState, node: BinaryNode): Promise<void> {
  const { ev, onUnexpectedError } = receiving.inner
  ev.buffer()
  await handle(receiving, node, `handling ${node.tag}`)
  try {
    ev.flush()
  } catch (error) {
    onUnexpectedError(error, 'delivering events')
  }
}

async function handle(receiving: ReceivingState, node: BinaryNode, context: string): Promise<void> {
  try {
    await HANDLERS[node.tag]?.(receiving, node)
  } catch (error) {
    receiving.inner.onUnexpectedError(error, context)
  }
}
