import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { CoreSocket } from '../core'
import { node } from '../nodes'
import { queryAnswered } from '../query-answered'
import { changeGroup, GROUP_SERVER_JID, groupRequest } from './request'

/** The outcome for one participant: "200", or the server's error code. */
export interface ParticipantResult {
  status: string
  jid: string | undefined
}

export type MembershipAction = 'add' | 'remove' | 'promote' | 'demote'

export const groupParticipantsUpdate = (
  socket: CoreSocket,
  jid: string,
  participants: string[],
  action: MembershipAction,
) => changeMembership(socket, jid, node(action, {}, participantNodes(participants)))

/** The reply lists the results under the action's tag. */
export async function changeMembership(
  socket: CoreSocket,
  jid: string,
  action: BinaryNode,
): Promise<(ParticipantResult & { content: BinaryNode })[]> {
  const answer = await queryAnswered(socket, groupRequest('set', jid, action))
  return resultsIn(getBinaryNodeChild(answer, action.tag))
}

export const groupLeave = (socket: CoreSocket, id: string): Promise<void> =>
  changeGroup(socket, GROUP_SERVER_JID, node('leave', {}, [node('group', { id })]))

/** The pending join requests. */
export async function groupRequestParticipantsList(
  { query }: CoreSocket,
  jid: string,
): Promise<Record<string, string | undefined>[]> {
  const answer = await query(groupRequest('get', jid, node('membership_approval_requests')))
  const requests = getBinaryNodeChild(answer, 'membership_approval_requests')
  return getBinaryNodeChildren(requests, 'membership_approval_request').map(({ attrs }) => attrs)
}

export async function groupRequestParticipantsUpdate(
  socket: CoreSocket,
  jid: string,
  participants: string[],
  action: 'approve' | 'reject',
): Promise<ParticipantResult[]> {
  const decision = node(action, {}, participantNodes(participants))
  const request = groupRequest('set', jid, node('membership_requests_action', {}, [decision]))
  const answer = getBinaryNodeChild(await queryAnswered(socket, request), 'membership_requests_action')
  return resultsIn(getBinaryNodeChild(answer, action)).map(({ status, jid }) => ({ status, jid }))
}

export const participantNodes = (jids: string[]): BinaryNode[] => jids.map(jid => node('participant', { jid }))

const resultsIn = (action: BinaryNode | undefined) =>
  getBinaryNodeChildren(action, 'participant').map(content => ({
    status: content.attrs.error || '200',
    jid: content.attrs.jid,
    content,
  }))
