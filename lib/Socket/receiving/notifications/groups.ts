/*
 * Turns a group notification into a stub, the partial message that the caller upserts as a record
 * of the change. The tag of the notification's first child selects a reader from a lookup table,
 * and the reader packs what changed into a stub type and string parameters. A creation takes its
 * own path, because it also emits the new chat and group. The other readers emit nothing and work
 * only from the nodes passed to them. An unknown tag or a notification without children gives
 * undefined, so no message follows.
 */
import { proto } from '../../../../ZIZidur'
import { WAMessageStubType as Type } from '../../../Types/message'
import { getAllBinaryNodeChildren, getBinaryNodeChild, getBinaryNodeChildren } from '../../../WABinary/generic-utils'
import { isSameUser } from '../../../WABinary/jid-utils'
import type { BinaryNode } from '../../../WABinary/types'
import { emit } from '../../emit'
import { extractGroupMetadata, readParticipant } from '../../groups/metadata'
import type { ReceivingState } from '../state'
import type { Stub } from './stub'

/** Parses a change node. `author` is the notification's attributes, which name who made the change. */
type ReadChange = (change: BinaryNode, author: BinaryNode['attrs']) => Stub | undefined

/**
 * The arrow functions may use `stub` and the other constants declared further down, since they run
 * only once a notification arrives. `disappearing`, `removed` and `joinRequest` are read while
 * this map is being built, so they must stay hoisted function declarations.
 */
const CHANGES = new Map<string, ReadChange>([
  ['subject', ({ attrs }) => stub(Type.GROUP_CHANGE_SUBJECT, attrs.subject ?? '')],
  ['description', change => stub(Type.GROUP_CHANGE_DESCRIPTION, ...textOf(getBinaryNodeChild(change, 'body')))],
  ['announcement', () => stub(Type.GROUP_CHANGE_ANNOUNCE, 'on')],
  ['not_announcement', () => stub(Type.GROUP_CHANGE_ANNOUNCE, 'off')],
  ['locked', () => stub(Type.GROUP_CHANGE_RESTRICT, 'on')],
  ['unlocked', () => stub(Type.GROUP_CHANGE_RESTRICT, 'off')],
  ['invite', ({ attrs }) => stub(Type.GROUP_CHANGE_INVITE_LINK, attrs.code ?? '')],
  ['ephemeral', disappearing],
  ['not_ephemeral', disappearing],
  ['member_add_mode', change => stubUnlessEmpty(Type.GROUP_MEMBER_ADD_MODE, textOf(change))],
  ['membership_approval_mode', change => stubUnlessEmpty(Type.GROUP_MEMBERSHIP_JOIN_APPROVAL_MODE, approvalOf(change))],

  ['add', change => stub(Type.GROUP_PARTICIPANT_ADD, ...participantsOf(change))],
  ['remove', removed],
  ['leave', change => stub(Type.GROUP_PARTICIPANT_LEAVE, ...participantsOf(change))],
  ['promote', change => stub(Type.GROUP_PARTICIPANT_PROMOTE, ...participantsOf(change))],
  ['demote', change => stub(Type.GROUP_PARTICIPANT_DEMOTE, ...participantsOf(change))],
  ['modify', change => stub(Type.GROUP_PARTICIPANT_CHANGE_NUMBER, ...participantsOf(change))],
  ['created_membership_requests', joinRequest],
  ['revoked_membership_requests', joinRequest],
])

/** A group was created or changed. Only the first child is read. */
export function handleGroupNotification(receiving: ReceivingState, node: BinaryNode): Stub | undefined {
  const [change] = getAllBinaryNodeChildren(node)
  if (change?.tag === 'create') return onCreated(receiving, change, node.attrs)
  return change && CHANGES.get(change.tag)?.(change, node.attrs)
}

function onCreated({ inner }: ReceivingState, change: BinaryNode, attrs: BinaryNode['attrs']): Stub {
  const group = extractGroupMetadata(change)
  const { id, subject = '', creation, owner, ownerPn } = group
  const { participant: author, participant_pn: authorPn, participant_username: authorUsername } = attrs
  emit(inner, 'chats.upsert', [{ id, name: subject, conversationTimestamp: creation }])
  emit(inner, 'groups.upsert', [{ ...group, author, authorPn, authorUsername }])
  // The key names the owner instead of the notification's author, since `stubMessage` spreads a
  // stub's key last. In the tests, creator 4000@lid takes the place of admin 3000@lid.
  return { ...stub(Type.GROUP_CREATE, subject), key: { participant: owner, participantAlt: ownerPn } }
}

const stub = (messageStubType: Type, ...messageStubParameters: string[]): Stub => ({
  messageStubType,
  messageStubParameters,
})

const stubUnlessEmpty = (type: Type, parameters: string[]) =>
  parameters.length ? stub(type, ...parameters) : undefined

/** The node's text as a one-element list, or an empty list. */
const textOf = (node: BinaryNode | undefined): string[] =>
  node?.content?.length ? [Buffer.from(node.content as Uint8Array).toString()] : []

/**
 * Without a `group_join` child the list is empty and no stub results. A `group_join` without a
 * state still gives a stub, with an empty string.
 */
const approvalOf = (change: BinaryNode): string[] => {
  const join = getBinaryNodeChild(change, 'group_join')
  return join ? [join.attrs.state ?? ''] : []
}

/** As JSON, since stub parameters are strings. */
const participantsOf = (change: BinaryNode): string[] =>
  getBinaryNodeChildren(change, 'participant').map(participant => JSON.stringify(readParticipant(participant)))

function disappearing({ attrs }: BinaryNode): Stub {
  const { EPHEMERAL_SETTING } = proto.Message.ProtocolMessage.Type
  // A missing or non-numeric expiration becomes 0, as for a `not_ephemeral` node that has none.
  // '86400' becomes 86400, a day in seconds.
  const ephemeralExpiration = Number(attrs.expiration) || 0
  return { message: { protocolMessage: { type: EPHEMERAL_SETTING, ephemeralExpiration } } }
}

/** Removing only oneself counts as leaving. */
function removed(change: BinaryNode, author: BinaryNode['attrs']): Stub {
  const [first, ...others] = getBinaryNodeChildren(change, 'participant')
  const isAuthor = [author.participant, author.participant_pn].some(jid => isSameUser(jid, first?.attrs.jid))
  const type = isAuthor && !others.length ? Type.GROUP_PARTICIPANT_LEAVE : Type.GROUP_PARTICIPANT_REMOVE
  return stub(type, ...participantsOf(change))
}

/** A join request was created, revoked or rejected. The requester is named in the change, or else is its author. */
function joinRequest(change: BinaryNode, { participant, participant_pn }: BinaryNode['attrs']): Stub {
  const { jid = participant, phone_number } = getBinaryNodeChild(change, 'participant')?.attrs ?? {}
  const isAuthor = isSameUser(jid, participant)
  // The author's phone number stands in only if the author is the requester. Otherwise an admin's
  // rejection would pair the requester's LID with the admin's number.
  const person = JSON.stringify({ lid: jid, pn: phone_number ?? (isAuthor ? participant_pn : undefined) })
  const outcome =
    change.tag === 'created_membership_requests'
      ? ['created', change.attrs.request_method ?? '']
      : [isAuthor ? 'revoked' : 'rejected']
  return stub(Type.GROUP_MEMBERSHIP_JOIN_APPROVAL_REQUEST_NON_ADMIN_ADD, person, ...outcome)
}
