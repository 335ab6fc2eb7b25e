import type { GroupMetadata } from './group'

/** A community is a group that has sub-groups. Its metadata is a subset of a group's. */
export type CommunityMetadata = Required<Pick<GroupMetadata, AlwaysKnown>> & Pick<GroupMetadata, KnownIfSet>

type AlwaysKnown =
  | 'id'
  | 'subject'
  | 'subjectTime'
  | 'size'
  | 'creation'
  | 'restrict'
  | 'announce'
  | 'isCommunity'
  | 'isCommunityAnnounce'
  | 'joinApprovalMode'
  | 'memberAddMode'
  | 'participants'

type KnownIfSet = 'subjectOwner' | 'owner' | 'desc' | 'descId' | 'linkedParent' | 'ephemeralDuration' | 'addressingMode'

export interface LinkedGroups {
  communityJid: string
  /** Whether the queried JID is the community itself, not one of its groups. */
  isCommunity: boolean
  linkedGroups: LinkedGroup[]
}

export interface LinkedGroup {
  id?: string
  subject: string
  creation?: number
  owner?: string
  size?: number
}
