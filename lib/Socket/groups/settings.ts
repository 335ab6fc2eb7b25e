import { generateMessageIDV2 } from '../../Utils/common/identifiers'
import type { BinaryNode } from '../../WABinary/types'
import { type Querying, queryAnswered } from '../query-answered'
import { groupMetadata } from './directory'
import { groupRequest, node } from './request'

export const groupUpdateSubject = (socket: Querying, jid: string, subject: string): Promise<void> =>
  change(socket, jid, node('subject', {}, Buffer.from(subject)))

/** Sets the description, or removes it when there is no text. The service wants to know which one is replaced. */
export async function groupUpdateDescription(socket: Querying, jid: string, description?: string): Promise<void> {
  const { descId: prev } = await groupMetadata(socket, jid)
  const attrs = description ? { id: generateMessageIDV2(), prev } : { delete: 'true', prev }
  const body = description ? [node('body', {}, Buffer.from(description))] : undefined
  await change(socket, jid, node('description', attrs, body))
}

/** After how many seconds messages disappear; 0 for never. */
export const groupToggleEphemeral = (socket: Querying, jid: string, expiration: number): Promise<void> =>
  change(socket, jid, expiration ? node('ephemeral', { expiration: `${expiration}` }) : node('not_ephemeral'))

/** Whether only administrators may write ("announcement") or change the group's settings ("locked"). */
export const groupSettingUpdate = (
  socket: Querying,
  jid: string,
  setting: 'announcement' | 'not_announcement' | 'locked' | 'unlocked',
): Promise<void> => change(socket, jid, node(setting))

export const groupMemberAddMode = (
  socket: Querying,
  jid: string,
  mode: 'all_member_add' | 'admin_add',
): Promise<void> => change(socket, jid, node('member_add_mode', {}, mode))

/** Whether an administrator must let new members in. */
export const groupJoinApprovalMode = (socket: Querying, jid: string, mode: 'on' | 'off'): Promise<void> =>
  change(socket, jid, node('membership_approval_mode', {}, [node('group_join', { state: mode })]))

async function change(socket: Querying, jid: string, setting: BinaryNode): Promise<void> {
  await queryAnswered(socket, groupRequest('set', jid, setting))
}
