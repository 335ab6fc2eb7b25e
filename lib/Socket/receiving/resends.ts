import type { WAMessageKey } from '../../Types/message'
import type { BinaryNode } from '../../WABinary/types'
import type { ReceivingState } from './state'

/**
 * Sends own messages again to the device that could not read them. The key names the chat and, as participant, that
 * device. Not built yet.
 */
export async function sendMessagesAgain(
  _receiving: ReceivingState,
  _key: WAMessageKey,
  _ids: string[],
  _receipt: BinaryNode,
): Promise<void> {}
