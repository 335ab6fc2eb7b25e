import { proto } from '../../../ZIZidur'
import type { WAMessage, WAMessageAddressingMode, WAMessageKey } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import {
  isAnyLidUser,
  isAnyPnUser,
  isJidBroadcast,
  isJidGroup,
  isJidMetaAI,
  isJidNewsletter,
  isLidUser,
  isSameUser,
} from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'

export interface AddressingContext {
  addressingMode: WAMessageAddressingMode
  /** The sender's alternate JID: the PN of a LID, or the LID of a PN. */
  senderAlt: string | undefined
}

/** Whether a stanza addresses its sender by LID or by PN, and the sender's alternate JID. */
export function extractAddressingContext({ attrs }: BinaryNode): AddressingContext {
  const sender = attrs.participant || attrs.from
  const addressingMode = (attrs.addressing_mode || (sender?.endsWith('lid') ? 'lid' : 'pn')) as WAMessageAddressingMode
  const senderAlt =
    addressingMode === 'lid'
      ? attrs.participant_pn || attrs.sender_pn || attrs.peer_recipient_pn
      : attrs.participant_lid || attrs.sender_lid || attrs.peer_recipient_lid
  return { addressingMode, senderAlt: senderAlt || undefined }
}

export interface DecodedMessage {
  /** The message, still without its content. */
  fullMessage: WAMessage
  /** The JID of the sending device. */
  author: string
  /** Whose keys decrypt it: the author in a 1:1 chat, otherwise the chat. */
  sender: string
}

/** Parses the envelope of a message stanza: chat, author and timestamp. Throws if it is invalid. */
export function decodeMessageNode(stanza: BinaryNode, meId: string, meLid: string): DecodedMessage {
  const { id, from, t, notify, category } = stanza.attrs
  if (!id) throw invalid('Invalid message stanza: missing id attribute', stanza)
  if (!from) throw invalid('Invalid message stanza: missing from attribute', stanza)

  const { chat, author, fromMe } = readParties(stanza, from, meId, meLid)
  const fullMessage: WAMessage = {
    key: readKey(stanza, id, chat, fromMe),
    category,
    messageTimestamp: Number(t) || 0,
    pushName: notify,
    broadcast: isJidBroadcast(from),
    ...(fromMe && { status: proto.WebMessageInfo.Status.SERVER_ACK }),
  }
  return { fullMessage, author, sender: isPerson(from) ? author : chat }
}

interface Parties {
  chat: string
  author: string
  fromMe: boolean
}

function readParties(stanza: BinaryNode, from: string, meId: string, meLid: string): Parties {
  const { participant, recipient } = stanza.attrs
  const isMe = (jid: string) => isSameUser(jid, meId) || isSameUser(jid, meLid)

  // A copy of what another of our devices sent. One addressed to the AI bot is filed under our own JID
  if (isPerson(from) && recipient && !isJidMetaAI(recipient)) {
    // "receipient" is misspelt, but callers may match on the text
    if (!isMe(from)) throw invalid('receipient present, but msg not from me', stanza)
    return { chat: recipient, author: from, fromMe: true }
  }
  if (isPerson(from) || isJidNewsletter(from)) return { chat: from, author: from, fromMe: isMe(from) }

  if (!isJidGroup(from) && !isJidBroadcast(from)) throw invalid('Unknown message type', stanza)
  if (!participant) throw new StatusError('No participant in group message')
  const fromMe = isJidGroup(from) ? isMe(participant) : isSameUser(participant, meId)
  return { chat: from, author: participant, fromMe }
}

function readKey(stanza: BinaryNode, id: string, chat: string, fromMe: boolean): WAMessageKey {
  const { attrs } = stanza
  const { addressingMode, senderAlt } = extractAddressingContext(stanza)
  const isGroup = isJidGroup(chat)
  return {
    remoteJid: chat,
    remoteJidAlt: isGroup ? undefined : chat === attrs.recipient ? recipientAlt(attrs) : senderAlt,
    remoteJidUsername: isGroup ? undefined : attrs.peer_recipient_username || attrs.recipient_username,
    fromMe,
    id,
    participant: attrs.participant,
    participantAlt: isGroup ? senderAlt : undefined,
    participantUsername: attrs.participant ? attrs.participant_username : undefined,
    addressingMode,
    ...(isJidNewsletter(chat) && attrs.server_id && { server_id: attrs.server_id }),
  }
}

/** In a message that we sent, the sender's alternate JID is our own, so the chat's comes from the recipient. */
const recipientAlt = ({ recipient, peer_recipient_pn, peer_recipient_lid }: BinaryNode['attrs']) =>
  isLidUser(recipient) ? peer_recipient_pn : peer_recipient_lid

const isPerson = (jid: string) => isAnyPnUser(jid) || isAnyLidUser(jid)

const invalid = (message: string, stanza: BinaryNode) => new StatusError(message, { data: stanza })
