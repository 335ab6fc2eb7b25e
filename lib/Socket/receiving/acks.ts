import type { BinaryNode } from '../../WABinary/types'
import type { ReceivingState } from './state'

/** Builds the ack for a stanza, or a nack if there is an error code. */
export function buildAckStanza({ tag, attrs }: BinaryNode, errorCode?: number, meId?: string): BinaryNode {
  const { id, from, participant, recipient, type } = attrs
  return {
    tag: 'ack',
    attrs: {
      id,
      to: from,
      class: tag,
      error: errorCode ? errorCode.toString() : undefined,
      participant,
      recipient,
      type,
      from: tag === 'message' ? meId : undefined,
    },
  }
}

export async function sendMessageAck(
  { inner, config }: ReceivingState,
  node: BinaryNode,
  errorCode?: number,
): Promise<void> {
  const ack = buildAckStanza(node, errorCode, inner.authState.creds.me?.id)
  await inner.sendNode(ack)
  config.logger.debug({ recv: { tag: node.tag, attrs: node.attrs }, sent: ack.attrs }, 'sent ack')
}

/**
 * A best-effort ack or nack that never rejects. The server redelivers unacked stanzas, if need be to the next socket.
 */
export async function acknowledge(receiving: ReceivingState, node: BinaryNode, errorCode?: number): Promise<void> {
  if (receiving.inner.ended.aborted) return
  try {
    await sendMessageAck(receiving, node, errorCode)
  } catch (error) {
    const what = errorCode ? `${node.tag} after error` : node.tag
    receiving.config.logger.error({ ackErr: `${error}`, id: node.attrs.id }, `failed to ack ${what}`)
  }
}
