import type { WAMessage, WAMessageKey } from '../../../Types/message'
import type { BinaryNode } from '../../../WABinary/types'
import type { ReceivingState } from '../state'

/** The trace that a notification leaves in its chat: what was done, and where the notification is wrong about by whom. */
export interface Stub
  extends Partial<Pick<WAMessage, 'messageStubType' | 'messageStubParameters' | 'participant' | 'message'>> {
  key?: WAMessageKey
}

/** What it throws is reported; the notification is acknowledged in any case. */
export type NotificationHandler = (
  receiving: ReceivingState,
  node: BinaryNode,
) => Stub | undefined | Promise<Stub | undefined>
