import { GROUP_SERVER } from '../../Defaults/settings'
import type { GroupMetadata, GroupMetadataParticipant } from '../../Types/group'
import { WAMessageAddressingMode } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { trimUndefined } from '../../Utils/common/generics'
import { getBinaryNodeChild, getBinaryNodeChildren, getBinaryNodeChildString } from '../../WABinary/generic-utils'
import { isLidUser, isPnUser, jidEncode, jidNormalizedUser } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { numberIn } from '../nodes'

/** Parses the `group` or `community` child of an IQ reply or of a notification's `create` node. */
export function extractGroupMetadata(parent: BinaryNode | undefined): GroupMetadata {
  const group = getBinaryNodeChild(parent, 'group') ?? getBinaryNodeChild(parent, 'community')
  if (!group) throw missingGroup(parent)
  if (!group.attrs.id) throw new StatusError('Invalid group metadata response: missing group id', { data: group })
  return readGroup(group)
}

export function readGroup(group: BinaryNode) {
  const { attrs } = group
  const has = (tag: string) => getBinaryNodeChild(group, tag) !== undefined
  const description = getBinaryNodeChild(group, 'description')
  const participants = getBinaryNodeChildren(group, 'participant').map(readParticipant)
  return trimUndefined({
    id: groupJidOf(attrs.id ?? ''),
    notify: attrs.notify,
    addressingMode: attrs.addressing_mode === 'lid' ? WAMessageAddressingMode.LID : WAMessageAddressingMode.PN,
    subject: attrs.subject,
    subjectOwner: attrs.s_o,
    subjectOwnerPn: attrs.s_o_pn,
    subjectOwnerUsername: attrs.s_o_username,
    subjectTime: numberIn(attrs.s_t),
    size: attrs.size ? numberIn(attrs.size) : participants.length,
    creation: numberIn(attrs.creation),
    owner: userIn(attrs.creator),
    ownerPn: userIn(attrs.creator_pn),
    ownerUsername: attrs.creator_username || undefined,
    owner_country_code: attrs.creator_country_code,
    desc: getBinaryNodeChildString(description, 'body'),
    descId: description?.attrs.id,
    descOwner: userIn(description?.attrs.participant),
    descOwnerPn: userIn(description?.attrs.participant_pn),
    descOwnerUsername: description?.attrs.participant_username || undefined,
    descTime: numberIn(description?.attrs.t),
    linkedParent: getBinaryNodeChild(group, 'linked_parent')?.attrs.jid || undefined,
    restrict: has('locked'),
    announce: has('announcement'),
    isCommunity: has('parent'),
    isCommunityAnnounce: has('default_sub_group'),
    joinApprovalMode: has('membership_approval_mode'),
    memberAddMode: getBinaryNodeChildString(group, 'member_add_mode') === 'all_member_add',
    participants,
    ephemeralDuration: numberIn(getBinaryNodeChild(group, 'ephemeral')?.attrs.expiration),
  } satisfies GroupMetadata)
}

function missingGroup(parent: BinaryNode | undefined): StatusError {
  const error = getBinaryNodeChild(parent, 'error')
  if (!error) return new StatusError('Invalid group metadata response: missing <group> node', { data: parent })
  const { text, code } = error.attrs
  return new StatusError(text || 'group metadata query failed', { statusCode: Number(code) || 500, data: error })
}

/** `jid` follows the group's addressing mode; the member's PN or LID counterpart is included if visible to us. */
export const readParticipant = ({ attrs }: BinaryNode): GroupMetadataParticipant =>
  trimUndefined<GroupMetadataParticipant>({
    id: attrs.jid ?? '',
    phoneNumber: isLidUser(attrs.jid) && isPnUser(attrs.phone_number) ? attrs.phone_number : undefined,
    lid: isPnUser(attrs.jid) && isLidUser(attrs.lid) ? attrs.lid : undefined,
    username: attrs.participant_username ?? attrs.username,
    admin: attrs.type || null,
  })

/** The server sends a group's id either as a full JID or as its user part. */
export const groupJidOf = (id: string): string => (id.includes('@') ? id : jidEncode(id, GROUP_SERVER))

export const userIn = (jid: string | undefined) => (jid ? jidNormalizedUser(jid) : undefined)
