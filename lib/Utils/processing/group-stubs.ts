import type { GroupMetadata, GroupMetadataParticipant, JoinRequestAction, ParticipantAction } from '../../Types/group'
import { WAMessageStubType as Stub } from '../../Types/message'
import { isSameUser } from '../../WABinary/jid-utils'
import type { Processing } from './context'

const PARTICIPANT_ACTIONS = new Map<Stub, ParticipantAction>([
  [Stub.GROUP_PARTICIPANT_CHANGE_NUMBER, 'modify'],
  [Stub.GROUP_PARTICIPANT_LEAVE, 'remove'],
  [Stub.GROUP_PARTICIPANT_REMOVE, 'remove'],
  [Stub.GROUP_PARTICIPANT_ADD, 'add'],
  [Stub.GROUP_PARTICIPANT_INVITE, 'add'],
  [Stub.GROUP_PARTICIPANT_ADD_REQUEST_JOIN, 'add'],
  [Stub.GROUP_PARTICIPANT_DEMOTE, 'demote'],
  [Stub.GROUP_PARTICIPANT_PROMOTE, 'promote'],
])

const isOn = (value: string | undefined) => value === 'true' || value === 'on'

const SETTINGS = new Map<Stub, (value: string | undefined) => Partial<GroupMetadata>>([
  [Stub.GROUP_CHANGE_ANNOUNCE, value => ({ announce: isOn(value) })],
  [Stub.GROUP_CHANGE_RESTRICT, value => ({ restrict: isOn(value) })],
  [Stub.GROUP_CHANGE_SUBJECT, subject => ({ subject })],
  [Stub.GROUP_CHANGE_DESCRIPTION, desc => ({ desc })],
  [Stub.GROUP_CHANGE_INVITE_LINK, inviteCode => ({ inviteCode })],
  [Stub.GROUP_MEMBER_ADD_MODE, value => ({ memberAddMode: value === 'all_member_add' })],
  [Stub.GROUP_MEMBERSHIP_JOIN_APPROVAL_MODE, value => ({ joinApprovalMode: value === 'on' })],
])

/** A group change arrives as a stub: a message without content, whose stub type and parameters describe the change. */
export function processGroupStub({ message, chat, context }: Processing): void {
  const { ev, creds } = context
  const { key, messageStubType, messageStubParameters } = message
  const id = key.remoteJid ?? ''
  const author = {
    author: key.participant ?? undefined,
    authorPn: key.participantAlt,
    authorUsername: key.participantUsername,
  }
  const parameters = messageStubParameters ?? []
  const [first] = parameters
  if (!messageStubType) return

  const action = PARTICIPANT_ACTIONS.get(messageStubType)
  if (action) {
    const participants = parameters.map((record): GroupMetadataParticipant => JSON.parse(record))
    const participantsIncludesMe = participants.some(({ phoneNumber }) => isSameUser(phoneNumber, creds.me?.id))
    if (participantsIncludesMe && (action === 'add' || action === 'remove')) chat.readOnly = action === 'remove'
    ev.emit('group-participants.update', { id, ...author, participants, action })
  }

  const change = SETTINGS.get(messageStubType)?.(first)
  if (change) ev.emit('groups.update', [{ id, ...change, ...author }])
  if (messageStubType === Stub.GROUP_CHANGE_SUBJECT) chat.name = first
  if (messageStubType === Stub.GROUP_CHANGE_DESCRIPTION) chat.description = first

  if (messageStubType === Stub.GROUP_MEMBERSHIP_JOIN_APPROVAL_REQUEST_NON_ADMIN_ADD) {
    const { lid, pn } = JSON.parse(first ?? '{}')
    const [, action, method] = parameters
    ev.emit('group.join-request', {
      id,
      ...author,
      participant: lid,
      participantPn: pn,
      action: action as JoinRequestAction,
      method,
    })
  }
}
