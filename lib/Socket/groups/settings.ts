import { generateMessageIDV2 } from '../../Utils/common/identifiers'
import type { BinaryNode } from '../../WABinary/types'
import { node } from '../nodes'
import type { Querying } from '../query-answered'
import { groupMetadata } from './directory'
import { changeGroup } from './request'

export const groupUpdateSubject = (socket: Querying, jid: string, subject: string): Promise<void> =>
  changeGroup(socket, jid, node('subject', {}, Buffer.from(subject)))

/** Sets the description, or removes it when there is no text. */
export async function groupUpdateDescription(socket: Querying, jid: string, description?: string): Promise<void> {
  const { descId: prev } = await groupMetadata(socket, jid)
  await changeGroup(socket, jid, descriptionNode(description, { id: generateMessageIDV2(), prev }))
}

/** `prev` is the id of the description being replaced, which the server requires. */
export const descriptionNode = (text: string | undefined, { id, prev }: { id: string; prev?: string }): BinaryNode =>
  text
    ? node('description', { id, prev }, [node('body', {}, Buffer.from(text))])
    : node('description', { delete: 'true', prev })

/** The disappearing-message duration in seconds; 0 turns it off. */
export const groupToggleEphemeral = (socket: Querying, jid: string, expiration: number): Promise<void> =>
  changeGroup(socket, jid, expiration ? node('ephemeral', { expiration: `${expiration}` }) : node('not_ephemeral'))

/** Whether only admins may send messages ("announcement") or edit the group's settings ("locked"). */
export const groupSettingUpdate = (
  socket: Querying,
  jid: string,
  setting: 'announcement' | 'not_announcement' | 'locked' | 'unlocked',
): Promise<void> => changeGroup(socket, jid, node(setting))

export const groupMemberAddMode = (
  socket: Querying,
  jid: string,
  mode: 'all_member_add' | 'admin_add',
): Promise<void> => changeGroup(socket, jid, node('member_add_mode', {}, mode))

/** Whether an admin must approve new members. */
export const groupJoinApprovalMode = (socket: Querying, jid: string, mode: 'on' | 'off'): Promise<void> =>
  changeGroup(socket, jid, node('membership_approval_mode', {}, [node('group_join', { state: mode })]))
