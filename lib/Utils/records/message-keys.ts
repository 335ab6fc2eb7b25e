import type { proto } from '../../../ZIZidur'
import { USER_SERVER } from '../../Defaults/settings'
import type { WAMessage, WAMessageKey } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import {
  isHostedLidUser,
  isHostedPnUser,
  isJidBroadcast,
  isJidStatusBroadcast,
  isSameUser,
  jidDecode,
  jidEncode,
  jidNormalizedUser,
} from '../../WABinary/jid-utils'
import { normalizeMessageContent } from './message-records'

/** Normalises a received message in place: JIDs without device, reaction and answer targets from our perspective. */
export function cleanMessage({ key, message }: Pick<WAMessage, 'key' | 'message'>, meId: string, meLid?: string): void {
  key.remoteJid = userAddress(key.remoteJid)
  key.participant = userAddress(key.participant)
  // Our other devices already write target keys from our perspective
  if (key.fromMe) return
  const { reactionMessage, pollUpdateMessage, encEventResponseMessage } = normalizeMessageContent(message) ?? {}
  for (const target of [
    reactionMessage?.key,
    pollUpdateMessage?.pollCreationMessageKey,
    encEventResponseMessage?.eventCreationMessageKey,
  ]) {
    if (target) toOurPerspective(target, key, [meId, meLid])
  }
}

/** The JID without its device; a hosted JID maps to the ordinary PN or LID. */
function userAddress(jid: string | null | undefined): string {
  if (isHostedPnUser(jid)) return jidEncode(jidDecode(jid)?.user, USER_SERVER)
  if (isHostedLidUser(jid)) return jidEncode(jidDecode(jid)?.user, 'lid')
  return jidNormalizedUser(jid)
}

/** The sender's key has `fromMe` on their own messages, and our JID as the chat. Flips it to our perspective. */
function toOurPerspective(target: proto.MessageKey, outer: WAMessageKey, me: (string | undefined)[]): void {
  const author = target.participant || target.remoteJid
  target.fromMe = !target.fromMe && me.some(jid => isSameUser(jid, author))
  target.remoteJid = outer.remoteJid
  target.participant ||= outer.participant
}

/** The chat that a message belongs to. One received through a broadcast list belongs to the chat with its sender. */
export function getChatId({ remoteJid, participant, fromMe }: WAMessageKey): string {
  if (!remoteJid) {
    throw new StatusError('Cannot derive chat id: message key is missing remoteJid', {
      data: { remoteJid, participant, fromMe },
    })
  }
  if (!isJidBroadcast(remoteJid) || isJidStatusBroadcast(remoteJid) || fromMe) return remoteJid
  if (!participant) {
    throw new StatusError('Cannot derive chat id: broadcast message key is missing participant', {
      data: { remoteJid, fromMe },
    })
  }
  return participant
}
