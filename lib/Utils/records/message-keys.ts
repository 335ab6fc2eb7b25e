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

/** Brings a fresh message into the form that all behind it rely on: addresses of users, and targets as seen from here. */
export function cleanMessage({ key, message }: Pick<WAMessage, 'key' | 'message'>, meId: string, meLid?: string): void {
  key.remoteJid = userAddress(key.remoteJid)
  key.participant = userAddress(key.participant)
  // The own devices see what the message is about as this one does
  if (key.fromMe) return
  const { reactionMessage, pollUpdateMessage } = normalizeMessageContent(message) ?? {}
  for (const target of [reactionMessage?.key, pollUpdateMessage?.pollCreationMessageKey]) {
    if (target) seeFromHere(target, key, [meId, meLid])
  }
}

/** The user alone; whoever is hosted counts as themselves. */
function userAddress(jid: string | null | undefined): string {
  if (isHostedPnUser(jid)) return jidEncode(jidDecode(jid)?.user, USER_SERVER)
  if (isHostedLidUser(jid)) return jidEncode(jidDecode(jid)?.user, 'lid')
  return jidNormalizedUser(jid)
}

/** The sender says "from me" of their own messages, and names the chat by the other side. */
function seeFromHere(target: proto.MessageKey, outer: WAMessageKey, me: (string | undefined)[]): void {
  const author = target.participant || target.remoteJid
  target.fromMe = !target.fromMe && me.some(jid => isSameUser(jid, author))
  target.remoteJid = outer.remoteJid
  target.participant ||= outer.participant
}

/** The chat in which a message stands. What someone sends to a broadcast list stands in their own chat. */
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
