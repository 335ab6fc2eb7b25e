import type { CommunityMetadata } from '../../Types/community'
import type { WAMessageAddressingMode } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { trimUndefined } from '../../Utils/common/generics'
import { getBinaryNodeChild, getBinaryNodeChildString } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { readGroup } from '../groups/metadata'

export function extractCommunityMetadata(parent: BinaryNode | undefined): CommunityMetadata {
  const community = communityIn(parent)
  if (community) return readCommunity(community)
  throw new StatusError('Invalid community metadata response: missing <community> node', { data: parent })
}

/** Communities are queried with the same IQs as groups, so the reply may use either tag. */
export const communityIn = (parent: BinaryNode | undefined): BinaryNode | undefined =>
  getBinaryNodeChild(parent, 'community') ?? getBinaryNodeChild(parent, 'group')

export function readCommunity(community: BinaryNode): CommunityMetadata {
  const group = readGroup(community)
  return trimUndefined<CommunityMetadata>({
    id: group.id,
    subject: group.subject ?? '',
    subjectOwner: group.subjectOwner,
    subjectTime: group.subjectTime ?? 0,
    size: group.participants.length,
    creation: group.creation ?? 0,
    owner: group.owner,
    desc: group.desc,
    descId: group.descId,
    linkedParent: group.linkedParent,
    restrict: group.restrict,
    announce: group.announce,
    isCommunity: group.isCommunity,
    isCommunityAnnounce: getBinaryNodeChild(community, 'default_sub_community') !== undefined,
    joinApprovalMode: group.joinApprovalMode,
    memberAddMode: group.memberAddMode,
    participants: group.participants.map(({ id, admin }) => ({ id, admin })),
    ephemeralDuration: group.ephemeralDuration,
    addressingMode: getBinaryNodeChildString(community, 'addressing_mode') as WAMessageAddressingMode | undefined,
  })
}
