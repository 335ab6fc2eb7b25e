import type { SocketConfig } from '../../Types/config'
import type { BinaryNode } from '../../WABinary/types'
import { makeBusinessSocket } from '../business'
import { extendLayer, membersOf } from '../layer'
import { communityCreate, communityCreateGroup } from './create'
import { communityFetchAllParticipating, communityMetadata, onDirtyCommunities } from './directory'
import { communityFetchLinkedGroups, communityLinkGroup, communityUnlinkGroup } from './links'
import {
  communityAcceptInvite,
  communityGetInviteInfo,
  communityLeave,
  communityParticipantsUpdate,
} from './membership'
import { communityJoinApprovalMode, communityUpdateDescription } from './settings'

export type CommunitiesSocket = ReturnType<typeof makeCommunitiesSocket>

/** Communities: groups that other groups are linked to. */
export function makeCommunitiesSocket(config: SocketConfig) {
  const inner = makeBusinessSocket(config)
  inner.ws.on('CB:ib,,dirty', (stanza: BinaryNode) => onDirtyCommunities(inner, stanza))

  const own = membersOf(inner)
  return extendLayer(inner, {
    communityCreate: own(communityCreate),
    communityCreateGroup: own(communityCreateGroup),
    communityMetadata: own(communityMetadata),
    communityFetchAllParticipating: own(communityFetchAllParticipating),

    communityLinkGroup: own(communityLinkGroup),
    communityUnlinkGroup: own(communityUnlinkGroup),
    communityFetchLinkedGroups: own(communityFetchLinkedGroups),

    communityParticipantsUpdate: own(communityParticipantsUpdate),
    communityLeave: own(communityLeave),
    communityGetInviteInfo: own(communityGetInviteInfo),
    communityAcceptInvite: own(communityAcceptInvite),

    communityUpdateDescription: own(communityUpdateDescription),
    communityJoinApprovalMode: own(communityJoinApprovalMode),

    // These work on a community exactly as on a group
    communityRequestParticipantsList: inner.groupRequestParticipantsList,
    communityRequestParticipantsUpdate: inner.groupRequestParticipantsUpdate,
    communityInviteCode: inner.groupInviteCode,
    communityRevokeInvite: inner.groupRevokeInvite,
    communityRevokeInviteV4: inner.groupRevokeInviteV4,
    communityAcceptInviteV4: inner.groupAcceptInviteV4,
    communityUpdateSubject: inner.groupUpdateSubject,
    communityToggleEphemeral: inner.groupToggleEphemeral,
    communitySettingUpdate: inner.groupSettingUpdate,
    communityMemberAddMode: inner.groupMemberAddMode,
  })
}
