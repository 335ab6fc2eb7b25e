import type { GroupMetadata } from '../../Types/group'
import { generateMessageID } from '../../Utils/common/identifiers'
import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { CoreSocket } from '../core'
import { createRequest, groupMetadata } from '../groups/directory'
import { groupJidOf } from '../groups/metadata'
import { participantNodes } from '../groups/participants'
import { GROUP_SERVER_JID, groupRequest } from '../groups/request'
import { node } from '../nodes'
import { queryAnswered } from '../query-answered'

const DESCRIPTION_ID_LENGTH = 12

/** Returns `null` if the community was created but its metadata could not be fetched. */
export async function communityCreate(
  socket: CoreSocket,
  subject: string,
  body?: string,
): Promise<GroupMetadata | null> {
  const id = generateMessageID().slice(0, DESCRIPTION_ID_LENGTH)
  const create = node('create', { subject }, [
    node('description', { id }, [node('body', {}, Buffer.from(body ?? ''))]),
    node('parent', { default_membership_approval_mode: 'request_required' }),
    node('allow_non_admin_sub_group_creation'),
    node('create_general_chat'),
  ])
  return parseGroupResult(socket, await queryAnswered(socket, groupRequest('set', GROUP_SERVER_JID, create)))
}

/** Creates a group inside a community. Returns `null` if it was created but its metadata could not be fetched. */
export async function communityCreateGroup(
  socket: CoreSocket,
  subject: string,
  participants: string[],
  parentCommunityJid: string,
): Promise<GroupMetadata | null> {
  const content = [...participantNodes(participants), node('linked_parent', { jid: parentCommunityJid })]
  return parseGroupResult(socket, await queryAnswered(socket, createRequest(subject, content)))
}

/** Never rejects: the group exists by now, and a caller that retried would create a second one. */
async function parseGroupResult(socket: CoreSocket, answer: BinaryNode): Promise<GroupMetadata | null> {
  const { logger } = socket
  // Log ids only: the nodes hold the members' phone numbers
  logger.info({ msgId: answer.attrs.id }, 'parseGroupResult')
  const id = getBinaryNodeChild(answer, 'group')?.attrs.id
  if (!id) return null
  logger.info({ id }, 'groupNode')
  try {
    return await groupMetadata(socket, groupJidOf(id))
  } catch (err) {
    logger.error({ err, id }, 'Error parsing group metadata:')
    return null
  }
}
