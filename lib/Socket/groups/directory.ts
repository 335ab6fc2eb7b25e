import type { GroupMetadata } from '../../Types/group'
import { generateMessageIDV2 } from '../../Utils/common/identifiers'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { ChatsSocket } from '../chats'
import type { CoreSocket } from '../core'
import { emit } from '../emit'
import { node } from '../nodes'
import { extractGroupMetadata } from './metadata'
import { participantNodes } from './participants'
import { GROUP_SERVER_JID, groupRequest } from './request'

export async function groupMetadata({ query }: CoreSocket, jid: string): Promise<GroupMetadata> {
  return extractGroupMetadata(await query(metadataRequest(jid)))
}

export const metadataRequest = (jid: string) => groupRequest('get', jid, node('query', { request: 'interactive' }))

export async function groupCreate(
  { query }: CoreSocket,
  subject: string,
  participants: string[],
): Promise<GroupMetadata> {
  return extractGroupMetadata(await query(createRequest(subject, participantNodes(participants))))
}

export const createRequest = (subject: string, content: BinaryNode[]) =>
  groupRequest('set', GROUP_SERVER_JID, node('create', { subject, key: generateMessageIDV2() }, content))

/** Reads the groups, or the communities, from the answer to a "participating" request. */
type ReadListing<Metadata> = (answer: BinaryNode | undefined, socket: ChatsSocket) => Metadata[]

/** Every group that the account is in, by JID. They are emitted as "groups.update" too. */
export const groupFetchAllParticipating = (socket: ChatsSocket): Promise<Record<string, GroupMetadata>> =>
  fetchParticipating(socket, readGroups)

export const onDirtyGroups = (socket: ChatsSocket, stanza: BinaryNode): Promise<void> =>
  refetchWhenDirty(socket, stanza, 'groups', readGroups)

export async function fetchParticipating<Metadata extends GroupMetadata>(
  socket: ChatsSocket,
  read: ReadListing<Metadata>,
): Promise<Record<string, Metadata>> {
  return emitGroups(socket, read(await queryParticipating(socket), socket))
}

/** A dirty bit says that something of its type has changed, but not what. */
export async function refetchWhenDirty(
  socket: ChatsSocket,
  stanza: BinaryNode,
  type: 'groups' | 'communities',
  read: ReadListing<GroupMetadata>,
): Promise<void> {
  if (getBinaryNodeChild(stanza, 'dirty')?.attrs.type !== type) return
  const answer = await queryParticipating(socket)
  // Without a reply the bit stays set, and the server will report it again
  if (!answer) return
  emitGroups(socket, read(answer, socket))
  await socket.cleanDirtyBits(type)
}

const queryParticipating = ({ query }: CoreSocket) =>
  query(groupRequest('get', GROUP_SERVER_JID, node('participating', {}, [node('participants'), node('description')])))

const readGroups: ReadListing<GroupMetadata> = (answer, socket) =>
  getBinaryNodeChildren(getBinaryNodeChild(answer, 'groups'), 'group').flatMap(group => {
    try {
      return extractGroupMetadata(node('result', {}, [group]))
    } catch (error) {
      socket.onUnexpectedError(error, 'reading one of the groups')
      return []
    }
  })

function emitGroups<Metadata extends GroupMetadata>(
  socket: ChatsSocket,
  listing: Metadata[],
): Record<string, Metadata> {
  const byJid = new Map(listing.map(metadata => [metadata.id, metadata]))
  emit(socket, 'groups.update', [...byJid.values()])
  return Object.fromEntries(byJid)
}
