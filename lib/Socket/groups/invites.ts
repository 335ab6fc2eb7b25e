import { proto } from '../../../ZIZidur'
import type { GroupMetadata } from '../../Types/group'
import { type WAMessageKey, WAMessageStubType } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { generateMessageIDV2 } from '../../Utils/common/identifiers'
import { toNumber, unixTimestampSeconds } from '../../Utils/common/numbers'
import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import type { ChatsSocket } from '../chats'
import type { CoreSocket } from '../core'
import { emit } from '../emit'
import { node } from '../nodes'
import { queryAnswered } from '../query-answered'
import { extractGroupMetadata } from './metadata'
import { participantNodes } from './participants'
import { GROUP_SERVER_JID, groupRequest } from './request'

/** The code in the group's invite link. */
export async function groupInviteCode({ query }: CoreSocket, jid: string): Promise<string | undefined> {
  return getBinaryNodeChild(await query(groupRequest('get', jid, node('invite'))), 'invite')?.attrs.code
}

/** Revokes the invite link and returns the new code. */
export async function groupRevokeInvite(socket: CoreSocket, jid: string): Promise<string | undefined> {
  const answer = await queryAnswered(socket, groupRequest('set', jid, node('invite')))
  return getBinaryNodeChild(answer, 'invite')?.attrs.code
}

/** "get" previews the group for an invite code; "set" joins it. */
export const inviteRequest = (type: 'get' | 'set', code: string) =>
  groupRequest(type, GROUP_SERVER_JID, node('invite', { code }))

/** The group's metadata for an invite code, without joining. */
export async function groupGetInviteInfo({ query }: CoreSocket, code: string): Promise<GroupMetadata> {
  return extractGroupMetadata(await query(inviteRequest('get', code)))
}

/** Joins by invite code. Returns the group's JID. */
export async function groupAcceptInvite(socket: CoreSocket, code: string): Promise<string | undefined> {
  const answer = await queryAnswered(socket, inviteRequest('set', code))
  return getBinaryNodeChild(answer, 'group')?.attrs.jid
}

/** Revokes an invite that was sent to one user as a message. Returns whether the server replied. */
export async function groupRevokeInviteV4({ query }: CoreSocket, jid: string, invitedJid: string): Promise<boolean> {
  const revoke = node('revoke', {}, participantNodes([invitedJid]))
  return (await query(groupRequest('set', jid, revoke))) !== undefined
}

/** Accepts a group invite message. `inviteKey` is that message's key, or just its sender's JID. */
export async function groupAcceptInviteV4(
  socket: ChatsSocket,
  inviteKey: string | WAMessageKey,
  invite: proto.Message.GroupInviteMessage,
): Promise<string | undefined> {
  const key = typeof inviteKey === 'string' ? { remoteJid: inviteKey } : inviteKey
  const { groupJid, inviteCode, inviteExpiration } = invite
  // An empty code and an expiration of 0 are not missing: a used invite has them, and the server refuses it
  if (groupJid == null || inviteCode == null || inviteExpiration == null) {
    throw new StatusError('The group invite is incomplete', { statusCode: 400 })
  }
  const admin = key.remoteJid ?? undefined
  const accept = node('accept', {
    code: inviteCode,
    expiration: toNumber(inviteExpiration).toString(),
    admin,
  })
  const answer = await queryAnswered(socket, groupRequest('set', groupJid, accept))

  if (key.id) {
    const used = proto.Message.GroupInviteMessage.create({ ...invite, inviteExpiration: 0, inviteCode: '' })
    emit(socket, 'messages.update', [{ key, update: { message: { groupInviteMessage: used } } }])
  }
  // The server sends no notification for our own join, so synthesise the stub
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
