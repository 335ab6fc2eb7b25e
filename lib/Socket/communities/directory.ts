import type { CommunityMetadata } from '../../Types/community'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { type DirectorySocket, fetchParticipating, metadataRequest, refetchWhenDirty } from '../groups/directory'
import type { Querying } from '../query-answered'
import { extractCommunityMetadata, readCommunity } from './metadata'

export async function communityMetadata({ query }: Querying, jid: string): Promise<CommunityMetadata> {
  return extractCommunityMetadata(await query(metadataRequest(jid)))
}

/** Every community that the account is in, by JID. They are emitted as "groups.update" too. */
export const communityFetchAllParticipating = (socket: DirectorySocket): Promise<Record<string, CommunityMetadata>> =>
  fetchParticipating(socket, readCommunities)

export const onDirtyCommunities = (socket: DirectorySocket, stanza: BinaryNode): Promise<void> =>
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
