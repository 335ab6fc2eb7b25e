import type { GroupMetadata } from '../../Types/group'
import { generateMessageIDV2 } from '../../Utils/common/identifiers'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { ChatsSocket } from '../chats'
import { emit } from '../emit'
import type { Querying } from '../query-answered'
import { extractGroupMetadata } from './metadata'
import { participantNodes } from './participants'
import { GROUP_SERVER_JID, groupRequest, node } from './request'

export async function groupMetadata({ query }: Querying, jid: string): Promise<GroupMetadata> {
  return extractGroupMetadata(await query(groupRequest('get', jid, node('query', { request: 'interactive' }))))
}

export async function groupCreate(
  { query }: Querying,
  subject: string,
  participants: string[],
): Promise<GroupMetadata> {
  const create = node('create', { subject, key: generateMessageIDV2() }, participantNodes(participants))
  return extractGroupMetadata(await query(groupRequest('set', GROUP_SERVER_JID, create)))
}

type Directory = Pick<ChatsSocket, 'query' | 'ev' | 'cleanDirtyBits' | 'onUnexpectedError'>

/** Every group that the account is in, by address. Whoever listens hears of them too. */
export async function groupFetchAllParticipating(socket: Directory): Promise<Record<string, GroupMetadata>> {
  return announceGroups(socket, await queryParticipating(socket))
}

/** The service says that something about groups has changed, but not what. */
export async function onDirtyGroups(socket: Directory, stanza: BinaryNode): Promise<void> {
  if (getBinaryNodeChild(stanza, 'dirty')?.attrs.type !== 'groups') return
  const answer = await queryParticipating(socket)
  // Without an answer the mark stays, and the service will say it again
  if (!answer) return
  announceGroups(socket, answer)
  await socket.cleanDirtyBits('groups')
}

const queryParticipating = ({ query }: Querying) =>
  query(groupRequest('get', GROUP_SERVER_JID, node('participating', {}, [node('participants'), node('description')])))

function announceGroups(socket: Directory, answer: BinaryNode | undefined): Record<string, GroupMetadata> {
  const groups = new Map<string, GroupMetadata>()
  for (const group of getBinaryNodeChildren(getBinaryNodeChild(answer, 'groups'), 'group')) {
    try {
      const metadata = extractGroupMetadata(node('result', {}, [group]))
      groups.set(metadata.id, metadata)
    } catch (error) {
      socket.onUnexpectedError(error, 'reading one of the groups')
    }
  }
  emit(socket, 'groups.update', [...groups.values()])
  return Object.fromEntries(groups)
}
