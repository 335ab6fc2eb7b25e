import type { BinaryNode } from '../../../WABinary/types'
import { sendMessageAck } from '../acks'
import type { ReceivingState } from '../state'

/** What the service tells beside messages. Not built yet: it is acknowledged and no more. */
export async function handleNotification(receiving: ReceivingState, node: BinaryNode): Promise<void> {
  await sendMessageAck(receiving, node)
}
