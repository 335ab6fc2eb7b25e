import type { BinaryNode } from '../../WABinary/types'
import type { ReceivingState } from './state'

/** Asks the sender of a message that could not be decrypted to send it again. Not built yet. */
export async function sendRetryRequest(
  _receiving: ReceivingState,
  _message: BinaryNode,
  _forceIncludeKeys = false,
): Promise<void> {}
