import type { CommunityMetadata } from '../../Types/community'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { ChatsSocket } from '../chats'
import type { CoreSocket } from '../core'
import { fetchParticipating, metadataRequest, refetchWhenDirty } from '../groups/directory'
import { extractCommunityMetadata, readCommunity } from './metadata'

export async function communityMetadata({ query }: CoreSocket, jid: string): Promise<CommunityMetadata> {
  return extractCommunityMetadata(await query(metadataRequest(jid)))
}

/** Every community that the account is in, by JID. They are emitted as "groups.update" too. */
export const communityFetchAllParticipating = (socket: ChatsSocket): Promise<Record<string, CommunityMetadata>> =>
  fetchParticipating(socket, readCommunities)

export const onDirtyCommunities = (socket: ChatsSocket, stanza: BinaryNode): Promise<void> =>
  refetchWhenDirty(socket, stanza, 'communities', readCommunities)

const readCommunities = (answer: BinaryNode | undefined): CommunityMetadata[] =>
  listedCommunities(answer)
    .filter(({ attrs }) => attrs.id)
    .map(readCommunity)

/** The reply lists communities either separately or among the groups, marked by a `parent` child. */
function listedCommunities(answer: BinaryNode | undefined): BinaryNode[] {
  const communities = getBinaryNodeChild(answer, 'communities')
  if (communities) return getBinaryNodeChildren(communities, 'community')
  const groups = getBinaryNodeChildren(getBinaryNodeChild(answer, 'groups'), 'group')
  return groups.filter(group => getBinaryNodeChild(group, 'parent'))
}
