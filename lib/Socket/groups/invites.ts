import { proto } from '../../../ZIZidur'
import type { GroupMetadata } from '../../Types/group'
import { type WAMessageKey, WAMessageStubType } from '../../Types/message'
import { generateMessageIDV2 } from '../../Utils/common/identifiers'
import { toNumber, unixTimestampSeconds } from '../../Utils/common/numbers'
import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import type { ChatsSocket } from '../chats'
import { emit } from '../emit'
import { node } from '../nodes'
import { type Querying, queryAnswered } from '../query-answered'
import { extractGroupMetadata } from './metadata'
import { participantNodes } from './participants'
import { GROUP_SERVER_JID, groupRequest } from './request'

/** The code in the group's invitation link. */
export async function groupInviteCode({ query }: Querying, jid: string): Promise<string | undefined> {
  return getBinaryNodeChild(await query(groupRequest('get', jid, node('invite'))), 'invite')?.attrs.code
}

/** Makes the link useless and gives the code of a new one. */
export async function groupRevokeInvite(socket: Querying, jid: string): Promise<string | undefined> {
  const answer = await queryAnswered(socket, groupRequest('set', jid, node('invite')))
  return getBinaryNodeChild(answer, 'invite')?.attrs.code
}

/** Looks at what is behind a link ("get"), or joins it ("set"). */
export const inviteRequest = (type: 'get' | 'set', code: string) =>
  groupRequest(type, GROUP_SERVER_JID, node('invite', { code }))

/** What the group behind a link looks like to those who are not in it. */
export async function groupGetInviteInfo({ query }: Querying, code: string): Promise<GroupMetadata> {
  return extractGroupMetadata(await query(inviteRequest('get', code)))
}

/** Joins by link. Gives the group's address. */
export async function groupAcceptInvite(socket: Querying, code: string): Promise<string | undefined> {
  const answer = await queryAnswered(socket, inviteRequest('set', code))
  return getBinaryNodeChild(answer, 'group')?.attrs.jid
}

/** Takes back an invitation that one person got as a message. Tells whether the service has answered. */
export async function groupRevokeInviteV4({ query }: Querying, jid: string, invitedJid: string): Promise<boolean> {
  const revoke = node('revoke', {}, participantNodes([invitedJid]))
  return (await query(groupRequest('set', jid, revoke))) !== undefined
}

/** Joins by an invitation that came as a message: its key, or only the address of who sent it. */
export async function groupAcceptInviteV4(
  socket: Pick<ChatsSocket, 'query' | 'ev' | 'onUnexpectedError' | 'user' | 'upsertMessage'>,
  inviteKey: string | WAMessageKey,
  invite: proto.Message.GroupInviteMessage,
): Promise<string | undefined> {
  const key = typeof inviteKey === 'string' ? { remoteJid: inviteKey } : inviteKey
  const { groupJid, inviteCode, inviteExpiration } = invite
  const admin = key.remoteJid ?? undefined
  const accept = node('accept', {
    code: inviteCode ?? undefined,
    expiration: toNumber(inviteExpiration).toString(),
    admin,
  })
  const answer = await queryAnswered(socket, groupRequest('set', groupJid ?? '', accept))

  if (key.id) {
    const used = proto.Message.GroupInviteMessage.create({ ...invite, inviteExpiration: 0, inviteCode: '' })
    emit(socket, 'messages.update', [{ key, update: { message: { groupInviteMessage: used } } }])
  }
  // The service doesn't tell us of our own joining
  const joined = {
    key: { remoteJid: groupJid, id: generateMessageIDV2(socket.user?.id), fromMe: false, participant: admin },
    messageStubType: WAMessageStubType.GROUP_PARTICIPANT_ADD,
    messageStubParameters: [JSON.stringify(socket.user)],
    participant: admin,
    messageTimestamp: unixTimestampSeconds(),
  }
  await socket.upsertMessage(joined, 'notify')
  return answer.attrs.from
}
