import type { WAMessage, WAMessageKey } from '../../../Types/message'
import type { BinaryNode } from '../../../WABinary/types'
import type { ReceivingState } from '../state'

/** The stub message that a notification adds to its chat. `key` and `participant` override the notification's own. */
export interface Stub
  extends Partial<Pick<WAMessage, 'messageStubType' | 'messageStubParameters' | 'participant' | 'message'>> {
  key?: WAMessageKey
}

/** Exceptions are reported; the notification is acked either way. */
export type NotificationHandler = (
  receiving: ReceivingState,
  node: BinaryNode,
) => Stub | undefined | Promise<Stub | undefined>
