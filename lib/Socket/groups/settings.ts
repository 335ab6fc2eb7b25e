import { generateMessageIDV2 } from '../../Utils/common/identifiers'
import type { BinaryNode } from '../../WABinary/types'
import type { CoreSocket } from '../core'
import { node } from '../nodes'
import { groupMetadata } from './directory'
import { changeGroup } from './request'

export const groupUpdateSubject = (socket: CoreSocket, jid: string, subject: string): Promise<void> =>
  changeGroup(socket, jid, node('subject', {}, Buffer.from(subject)))

/** Sets the description, or removes it when there is no text. */
export async function groupUpdateDescription(socket: CoreSocket, jid: string, description?: string): Promise<void> {
  const { descId: prev } = await groupMetadata(socket, jid)
  await changeGroup(socket, jid, descriptionNode(description, { id: generateMessageIDV2(), prev }))
}

/** `prev` is the id of the description being replaced, which the server requires. */
export const descriptionNode = (text: string | undefined, { id, prev }: { id: string; prev?: string }): BinaryNode =>
  text
    ? node('description', { id, prev }, [node('body', {}, Buffer.from(text))])
    : node('description', { delete: 'true', prev })

/** The disappearing-message duration in seconds; 0 turns it off. */
export const groupToggleEphemeral = (socket: CoreSocket, jid: string, expiration: number): Promise<void> =>
  changeGroup(socket, jid, expiration ? node('ephemeral', { expiration: `${expiration}` }) : node('not_ephemeral'))

/** Whether only admins may send messages ("announcement") or edit the group's settings ("locked"). */
export const groupSettingUpdate = (
  socket: CoreSocket,
  jid: string,
  setting: 'announcement' | 'not_announcement' | 'locked' | 'unlocked',
): Promise<void> => changeGroup(socket, jid, node(setting))

export const groupMemberAddMode = (
  socket: CoreSocket,
  jid: string,
  mode: 'all_member_add' | 'admin_add',
): Promise<void> => changeGroup(socket, jid, node('member_add_mode', {}, mode))

/** Whether an admin must approve new members. */
export const groupJoinApprovalMode = (socket: CoreSocket, jid: string, mode: 'on' | 'off'): Promise<void> =>
  changeGroup(socket, jid, node('membership_approval_mode', {}, [node('group_join', { state: mode })]))
