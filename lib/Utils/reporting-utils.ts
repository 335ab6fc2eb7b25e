import type { MessageContent, WAMessageKey } from '../Types/message'
import type { BinaryNode } from '../WABinary/types'
import { hkdf, hmacSign } from './common/crypto'

/**
 * A reporting token lets the service check, if the recipient reports a message, that it is the message that was sent.
 * It is a MAC over selected fields of the encoded message, keyed from the message's own secret.
 */
const MODIFICATION_TYPE = 'Report Token'
const TOKEN_LENGTH = 16

/** The fields of one level, by number: taken as they stand, walked as a message of their own, or walked by a sub-list. */
interface Selection {
  [field: number]: typeof WHOLE | typeof MESSAGE | Selection
}
const WHOLE = 'whole'
const MESSAGE = 'message'

const whole = (...fields: number[]): Selection => Object.fromEntries(fields.map(field => [field, WHOLE]))
const wrapped: Selection = { 1: MESSAGE }
const forwarding = whole(21, 22)
const option = whole(1, 2)
const poll: Selection = { ...whole(2), 3: option, 5: forwarding, 8: option }
const video: Selection = { ...whole(2, 6, 7, 13, 20), 17: forwarding }

const REPORTED_FIELDS: Selection = {
  1: WHOLE, // conversation
  3: { ...whole(2, 3, 8, 11, 25), 17: forwarding }, // imageMessage
  4: { ...whole(1, 16), 17: forwarding }, // contactMessage
  5: { ...whole(3, 4, 5, 16), 17: forwarding }, // locationMessage
  6: { ...whole(1, 30), 17: forwarding }, // extendedTextMessage
  7: { ...whole(2, 7, 10, 20), 17: forwarding }, // documentMessage
  8: { ...whole(2, 7, 9, 21), 17: forwarding }, // audioMessage
  9: video, // videoMessage
  12: { ...whole(1, 2, 15), 14: MESSAGE }, // protocolMessage
  18: { ...whole(6, 16), 17: forwarding }, // liveLocationMessage
  26: { ...whole(4, 5, 8, 13), 17: forwarding }, // stickerMessage
  28: { ...whole(1, 2, 4, 5, 6), 7: forwarding }, // groupInviteMessage
  37: wrapped, // viewOnceMessage
  49: poll, // pollCreationMessage
  53: wrapped, // documentWithCaptionMessage
  55: wrapped, // viewOnceMessageV2
  58: wrapped, // editedMessage
  59: wrapped, // viewOnceMessageV2Extension
  60: poll, // pollCreationMessageV2
  64: poll, // pollCreationMessageV3
  66: video, // ptvMessage
  74: wrapped, // lottieStickerMessage
  87: wrapped, // statusMentionMessage
  88: { ...whole(1), 2: whole(1), 3: forwarding }, // pollResultSnapshotMessage
  92: wrapped, // groupStatusMentionMessage
  93: wrapped, // pollCreationMessageV4
  94: wrapped,
}

/** What only answers another message is not reported by itself. */
export function shouldIncludeReportingToken(message: MessageContent): boolean {
  return !(
    message.reactionMessage ||
    message.encReactionMessage ||
    message.encEventResponseMessage ||
    message.pollUpdateMessage
  )
}

/** `encoded` is the message as the schema encodes it, without the pad that encryption adds. */
export function getMessageReportingToken(
  encoded: Uint8Array,
  message: MessageContent,
  key: WAMessageKey,
): BinaryNode | undefined {
  const secret = message.messageContextInfo?.messageSecret
  if (!secret || !key.id) return undefined
  const content = extractReportingTokenContent(encoded, REPORTED_FIELDS)
  if (!content?.length) return undefined

  const chat = key.remoteJid ?? ''
  const participant = key.participant || chat
  const [sender, modifier] = key.fromMe ? [chat, participant] : [participant, chat]
  const macKey = generateMsgSecretKey(MODIFICATION_TYPE, key.id, sender, modifier, secret)
  const token = hmacSign(content, macKey).subarray(0, TOKEN_LENGTH)
  return { tag: 'reporting', attrs: {}, content: [{ tag: 'reporting_token', attrs: { v: '2' }, content: token }] }
}

const generateMsgSecretKey = (
  modificationType: string,
  messageId: string,
  sender: string,
  modifier: string,
  secret: Uint8Array,
): Uint8Array => hkdf(secret, 32, { info: messageId + sender + modifier + modificationType })

const VARINT = 0
const FIXED64 = 1
const BYTES = 2
const FIXED32 = 5

/** The selected fields of an encoded record, lowest number first; nothing when the record is malformed. */
function extractReportingTokenContent(data: Uint8Array, selection: Selection): Uint8Array | undefined {
  const taken: { field: number; bytes: Uint8Array }[] = []
  for (let position = 0; position < data.length; ) {
    const tag = readUint32(data, position)
    const value = tag && locateValue(data, position + tag.size, tag.value & 7)
    if (!value || value.end > data.length) return undefined

    const field = tag.value >>> 3
    const wanted = selection[field]
    if (wanted && (wanted === WHOLE || !value.nested)) {
      taken.push({ field, bytes: data.subarray(position, value.end) })
    } else if (wanted) {
      const inner = extractReportingTokenContent(
        data.subarray(value.start, value.end),
        wanted === MESSAGE ? REPORTED_FIELDS : wanted,
      )
      if (!inner) return undefined
      const framed = [encodeVarint(tag.value), encodeVarint(inner.length), inner]
      if (inner.length) taken.push({ field, bytes: Buffer.concat(framed) })
    }
    position = value.end
  }
  return Buffer.concat(taken.sort((a, b) => a.field - b.field).map(({ bytes }) => bytes))
}

function locateValue(data: Uint8Array, start: number, wireType: number) {
  if (wireType === FIXED64) return { start, end: start + 8 }
  if (wireType === FIXED32) return { start, end: start + 4 }
  if (wireType === VARINT) {
    const value = decodeVarint(data, start)
    return value && { start, end: start + value.size }
  }
  if (wireType !== BYTES) return undefined
  const length = readUint32(data, start)
  return length && { start: start + length.size, end: start + length.size + length.value, nested: true }
}

function decodeVarint(data: Uint8Array, start: number): { value: number; size: number } | undefined {
  let value = 0
  for (let size = 1; size <= 6; size++) {
    const byte = data[start + size - 1]
    if (byte === undefined) return undefined
    value += (byte & 0x7f) * 2 ** (7 * (size - 1))
    if (byte < 0x80) return { value, size }
  }
  return undefined
}

function readUint32(data: Uint8Array, start: number) {
  const number = decodeVarint(data, start)
  return number && number.value <= 0xffffffff ? number : undefined
}

function encodeVarint(value: number): Uint8Array {
  const bytes: number[] = []
  for (; value > 0x7f; value >>>= 7) bytes.push((value & 0x7f) | 0x80)
  return Uint8Array.from([...bytes, value])
}
