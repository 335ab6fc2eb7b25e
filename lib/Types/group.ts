import type { WAMessageAddressingMode } from './message'

export interface GroupMetadataParticipant {
  id: string
  phoneNumber?: string
  lid?: string
  username?: string
  /** The admin role as the server names it ("admin", "superadmin"); `null` for ordinary members. */
  admin: string | null
}

export type ParticipantAction = 'add' | 'remove' | 'promote' | 'demote' | 'modify'
export type JoinRequestAction = 'created' | 'revoked' | 'rejected'

export interface GroupMetadata {
  id: string
  notify?: string
  addressingMode?: WAMessageAddressingMode
  subject?: string
  subjectOwner?: string
  subjectOwnerPn?: string
  subjectOwnerUsername?: string
  subjectTime?: number
  size?: number
  creation?: number
  owner?: string
  ownerPn?: string
  ownerUsername?: string
  owner_country_code?: string
  desc?: string
  descId?: string
  descOwner?: string
  descOwnerPn?: string
  descOwnerUsername?: string
  descTime?: number
  linkedParent?: string
  restrict?: boolean
  announce?: boolean
  isCommunity?: boolean
  isCommunityAnnounce?: boolean
  joinApprovalMode?: boolean
  inviteCode?: string
  memberAddMode?: boolean
  participants: GroupMetadataParticipant[]
  ephemeralDuration?: number
  /** Who made the change that an event reports. */
  author?: string
  authorPn?: string
  authorUsername?: string
}
