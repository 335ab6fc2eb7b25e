import { generateMessageID } from '../../Utils/common/identifiers'
import type { CoreSocket } from '../core'
import { changeGroup } from '../groups/request'
import { descriptionNode } from '../groups/settings'
import { node } from '../nodes'
import { communityMetadata } from './directory'

/** Sets the description, or removes it when there is no text. */
export async function communityUpdateDescription(socket: CoreSocket, jid: string, description?: string): Promise<void> {
  const { descId: prev } = await communityMetadata(socket, jid)
  await changeGroup(socket, jid, descriptionNode(description, { id: generateMessageID(), prev }))
}

/** Whether an admin must approve new members. */
export const communityJoinApprovalMode = (socket: CoreSocket, jid: string, mode: 'on' | 'off'): Promise<void> =>
  changeGroup(socket, jid, node('membership_approval_mode', {}, [node('community_join', { state: mode })]))
