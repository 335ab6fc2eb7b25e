import type Long from 'long'
import protobuf from 'protobufjs/minimal.js'
import type { MessageContent, WAMessageKey } from '../Types/message'
import type { BinaryNode } from '../WABinary/types'
import { generateMsgSecretKey, hmacSign } from './common/crypto'
import { toNumber } from './common/numbers'

/**
 * A reporting token lets the service check, if the recipient reports a message, that it is the message that was sent.
 * It is a MAC over selected fields of the encoded message, keyed from the message's own secret.
 */
const MODIFICATION_TYPE = 'Report Token'
const TOKEN_LENGTH = 16

/** The fields to include, by number: copied whole, filtered as a nested `Message`, or filtered by a sub-selection. */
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

/** Reactions, event responses and poll votes carry no reporting token. */
export function shouldIncludeReportingToken(message: MessageContent): boolean {
  return !(
    message.reactionMessage ||
    message.encReactionMessage ||
    message.encEventResponseMessage ||
    message.pollUpdateMessage
  )
}

/** `encoded` is the protobuf encoding of the message, without padding. */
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

const VARINT = 0
const FIXED64 = 1
const BYTES = 2
const FIXED32 = 5
const MAX_VARINT_BYTES = 6

/** The selected fields of an encoded message, in field-number order; `undefined` if it is malformed. */
function extractReportingTokenContent(data: Uint8Array, selection: Selection): Uint8Array | undefined {
  try {
    return selectFields(data, selection)
  } catch {
    return undefined
  }
}

function selectFields(data: Uint8Array, selection: Selection): Uint8Array {
  const reader = protobuf.Reader.create(data)
  const taken: { field: number; bytes: Uint8Array }[] = []
  while (reader.pos < reader.len) {
    const start = reader.pos
    const tag = readUint32(reader)
    const nested = readValue(reader, tag & 7)
    const field = tag >>> 3
    const wanted = selection[field]
    if (!wanted) continue
    if (wanted === WHOLE || !nested) {
      taken.push({ field, bytes: data.subarray(start, reader.pos) })
      continue
    }
    const inner = selectFields(nested, wanted === MESSAGE ? REPORTED_FIELDS : wanted)
    if (inner.length) taken.push({ field, bytes: protobuf.Writer.create().uint32(tag).bytes(inner).finish() })
  }
  return Buffer.concat(taken.sort((a, b) => a.field - b.field).map(({ bytes }) => bytes))
}

/** Skips one value, and returns its content if it is length-delimited. */
function readValue(reader: protobuf.Reader, wireType: number): Uint8Array | undefined {
  if (wireType === BYTES) {
    const length = readUint32(reader)
    return reader.skip(length).buf.subarray(reader.pos - length, reader.pos)
  }
  if (wireType === VARINT) skipVarint(reader)
  else if (wireType === FIXED64 || wireType === FIXED32) reader.skipType(wireType)
  else throw new RangeError(`wire type ${wireType}`)
  return undefined
}

function skipVarint(reader: protobuf.Reader): void {
  const start = reader.pos
  if (reader.skipType(VARINT).pos - start > MAX_VARINT_BYTES) throw new RangeError('varint too long')
}

/** `reader.uint32` would silently drop the bits that don't fit. */
function readUint32(reader: protobuf.Reader): number {
  const start = reader.pos
  const value = toNumber(reader.uint64() as Long)
  if (value > 0xffffffff || reader.pos - start > MAX_VARINT_BYTES) throw new RangeError('varint beyond 32 bits')
  return value
}
