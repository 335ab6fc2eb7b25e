import type { BinaryNode } from '../../WABinary/types'
import { sendMessageAck } from './acks'
import { handleNotification } from './notifications'
import type { ReceivingState, StanzaHandler } from './state'

type StanzaKind = 'message' | 'call' | 'receipt' | 'notification'

const HANDLERS: Record<StanzaKind, StanzaHandler> = {
  message: sendMessageAck,
  call: sendMessageAck,
  receipt: sendMessageAck,
  notification: handleNotification,
}

/** Takes everything that the service delivers to its handler. */
export function routeStanzas(receiving: ReceivingState): void {
  for (const [kind, handle] of Object.entries(HANDLERS)) {
    receiving.inner.ws.on(`CB:${kind}`, (node: BinaryNode) => handle(receiving, node))
  }
}
