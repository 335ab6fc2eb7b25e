import type { LinkedGroup, LinkedGroups } from '../../Types/community'
import { trimUndefined } from '../../Utils/common/generics'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { CoreSocket } from '../core'
import { groupMetadata } from '../groups/directory'
import { groupJidOf, userIn } from '../groups/metadata'
import { changeGroup, groupRequest } from '../groups/request'
import { node, numberIn } from '../nodes'

export function communityLinkGroup(socket: CoreSocket, groupJid: string, parentCommunityJid: string): Promise<void> {
  const link = node('link', { link_type: 'sub_group' }, [node('group', { jid: groupJid })])
  return changeGroup(socket, parentCommunityJid, node('links', {}, [link]))
}

export function communityUnlinkGroup(socket: CoreSocket, groupJid: string, parentCommunityJid: string): Promise<void> {
  const unlink = node('unlink', { unlink_type: 'sub_group' }, [node('group', { jid: groupJid })])
  return changeGroup(socket, parentCommunityJid, unlink)
}

/** The groups of a community. `jid` is the community's or that of one of its groups. */
export async function communityFetchLinkedGroups(socket: CoreSocket, jid: string): Promise<LinkedGroups> {
  const { linkedParent } = await groupMetadata(socket, jid)
  const communityJid = linkedParent ?? jid
  const answer = await socket.query(groupRequest('get', communityJid, node('sub_groups')))
  const groups = getBinaryNodeChildren(getBinaryNodeChild(answer, 'sub_groups'), 'group')
  return { communityJid, isCommunity: !linkedParent, linkedGroups: groups.map(readLinkedGroup) }
}

const readLinkedGroup = ({ attrs }: BinaryNode): LinkedGroup =>
  trimUndefined({
    id: attrs.id ? groupJidOf(attrs.id) : undefined,
    subject: attrs.subject ?? '',
    creation: numberIn(attrs.creation),
    owner: userIn(attrs.creator),
    size: numberIn(attrs.size),
  })
