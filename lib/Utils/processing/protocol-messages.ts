/*
 * Finds the handler for a protocol message by its type and runs it. The sender check is separate:
 * processMessage calls isSpoofed first, because processProtocolMessage doesn't check the origin
 * itself. Handlers either emit their own events or write to the shared chat, which processMessage
 * emits afterwards.
 */
import { proto } from '../../../ZIZidur'
import { WAMessageStubType } from '../../Types/message'
import { toNumber } from '../common/numbers'
import { storeSharedKeys } from './app-state-keys'
import type { Processing, ProtocolHandler } from './context'
import { receiveHistory } from './history-notification'
import { migrateToLids } from './lid-migration'
import { receiveResentMessages } from './resent-messages'

const { Type } = proto.Message.ProtocolMessage

/** These change the device's own state, so they are accepted only from our own account. */
const SELF_ONLY_TYPES: ReadonlySet<unknown> = new Set([
  Type.HISTORY_SYNC_NOTIFICATION,
  Type.APP_STATE_SYNC_KEY_SHARE,
  Type.PEER_DATA_OPERATION_REQUEST_RESPONSE_MESSAGE,
  Type.LID_MIGRATION_MAPPING_SYNC,
])

/**
 * The last four handlers are function declarations further down, which are hoisted and so usable
 * here. A type that changes the device's own state must also be listed in SELF_ONLY_TYPES, or it
 * is accepted from everyone.
 */
const handlers = new Map<unknown, ProtocolHandler>([
  [Type.HISTORY_SYNC_NOTIFICATION, receiveHistory],
  [Type.APP_STATE_SYNC_KEY_SHARE, storeSharedKeys],
  [Type.PEER_DATA_OPERATION_REQUEST_RESPONSE_MESSAGE, receiveResentMessages],
  [Type.LID_MIGRATION_MAPPING_SYNC, migrateToLids],
  [Type.REVOKE, revoke],
  [Type.MESSAGE_EDIT, edit],
  [Type.EPHEMERAL_SETTING, setDisappearing],
  [Type.GROUP_MEMBER_LABEL_CHANGE, labelMember],
])

export async function processProtocolMessage(
  protocolMessage: proto.Message.ProtocolMessage,
  processing: Processing,
): Promise<void> {
  // A type without a handler is ignored. Awaiting lets synchronous and asynchronous handlers share
  // the map.
  await handlers.get(protocolMessage.type)?.(protocolMessage, processing)
}

export function isSpoofed({ type }: proto.Message.ProtocolMessage, { message, context }: Processing): boolean {
  const { fromMe, id, participant, remoteJid } = message.key
  if (fromMe || !SELF_ONLY_TYPES.has(type)) return false
  context.logger.warn(
    { msgId: id, type, from: participant || remoteJid },
    'dropping spoofed self-only protocolMessage from non-self origin',
  )
  return true
}

function revoke({ key: revoked }: proto.Message.ProtocolMessage, { message, context }: Processing): void {
  const { key } = message
  if (!revoked?.id) return
  const update = { message: null, messageStubType: WAMessageStubType.REVOKE, key }
  // The chat and sender come from the carrying message and just the id from its content, so the
  // update stays within the chat it arrived in.
  context.ev.emit('messages.update', [{ key: { ...key, id: revoked.id }, update }])
}

function edit(
  { key: edited, editedMessage, timestampMs }: proto.Message.ProtocolMessage,
  { message, context }: Processing,
): void {
  if (!edited?.id) return
  // The edit time is in milliseconds and message times are in seconds: 5999 becomes 5. If it is
  // missing or zero, the time of the carrying message is used.
  const messageTimestamp = timestampMs ? Math.floor(toNumber(timestampMs) / 1000) : message.messageTimestamp
  const update = { message: { editedMessage: { message: editedMessage } }, messageTimestamp }
  context.ev.emit('messages.update', [{ key: { ...message.key, id: edited.id }, update }])
}

/** A `null` expiration turns disappearing messages off. */
function setDisappearing({ ephemeralExpiration }: proto.Message.ProtocolMessage, { message, chat }: Processing): void {
  // Nothing is emitted here, as the fields travel with the chat update. An expiration of 0 is
  // stored as null.
  chat.ephemeralSettingTimestamp = toNumber(message.messageTimestamp)
  chat.ephemeralExpiration = ephemeralExpiration || null
}

function labelMember({ memberLabel }: proto.Message.ProtocolMessage, { message, chat, context }: Processing): void {
  // An empty label is treated like a missing one and emits no event.
  if (!memberLabel?.label) return
  const { participant, participantAlt } = message.key
  context.ev.emit('group.member-tag.update', {
    groupId: chat.id,
    label: memberLabel.label,
    participant: participant ?? '',
    participantAlt,
    messageTimestamp: toNumber(message.messageTimestamp),
  })
}
