import type { CommunityMetadata } from '../../Types/community'
import type { CoreSocket } from '../core'
import { inviteRequest } from '../groups/invites'
import { changeMembership, type MembershipAction, participantNodes } from '../groups/participants'
import { changeGroup, GROUP_SERVER_JID } from '../groups/request'
import { node } from '../nodes'
import { queryAnswered } from '../query-answered'
import { communityIn, extractCommunityMetadata } from './metadata'

/** Whoever is removed from a community is removed from its groups too. */
export function communityParticipantsUpdate(
  socket: CoreSocket,
  jid: string,
  participants: string[],
  action: MembershipAction,
) {
  const attrs = action === 'remove' ? { linked_groups: 'true' } : {}
  return changeMembership(socket, jid, node(action, attrs, participantNodes(participants)))
}

export const communityLeave = (socket: CoreSocket, id: string): Promise<void> =>
  changeGroup(socket, GROUP_SERVER_JID, node('leave', {}, [node('community', { id })]))

/** The community's metadata for an invite code, without joining. */
export async function communityGetInviteInfo({ query }: CoreSocket, code: string): Promise<CommunityMetadata> {
  return extractCommunityMetadata(await query(inviteRequest('get', code)))
}

/** Joins by invite code. Returns the community's JID. */
export async function communityAcceptInvite(socket: CoreSocket, code: string): Promise<string | undefined> {
  return communityIn(await queryAnswered(socket, inviteRequest('set', code)))?.attrs.jid
}
