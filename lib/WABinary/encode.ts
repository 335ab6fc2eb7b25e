import { TAGS, TOKEN_MAP } from './constants'
import { JID_SERVERS, type JidParts, jidDecode } from './jid-utils'
import type { BinaryNode } from './types'

/** The flags byte that opens a frame. We never compress. */
const UNCOMPRESSED = 0

interface Writer {
  bytes: Buffer
  length: number
}

export function encodeBinaryNode(node: BinaryNode): Uint8Array {
  const writer: Writer = { bytes: Buffer.allocUnsafe(2048), length: 0 }
  writeByte(writer, UNCOMPRESSED)
  writeNode(writer, node)
  return writer.bytes.subarray(0, writer.length)
}

/** A node is a list: its tag, a name and a value for each attribute, and its content if it has any. */
function writeNode(writer: Writer, { tag, attrs, content }: BinaryNode): void {
  if (!tag) throw new Error('Invalid node: tag cannot be undefined')
  let size = content === undefined ? 1 : 2
  for (const name in attrs) if (typeof attrs[name] === 'string') size += 2

  writeListHeader(writer, size)
  writeText(writer, tag)
  for (const name in attrs) {
    const value = attrs[name]
    if (typeof value !== 'string') continue
    writeText(writer, name)
    writeText(writer, value)
  }

  if (typeof content === 'string') writeText(writer, content)
  else if (content instanceof Uint8Array) writeRaw(writer, content)
  else if (Array.isArray(content)) writeChildren(writer, content)
  else if (content !== undefined) {
    throw new Error(`invalid children for header "${tag}": ${String(content)} (${typeof content})`)
  }
}

/** Skips falsy entries, so that callers can write `condition && node`. A string or bytes among the children throws. */
function writeChildren(writer: Writer, content: BinaryNode[]): void {
  const children = content.filter(
    child => child && (child.tag || typeof child === 'string' || (child as unknown) instanceof Uint8Array),
  )
  writeListHeader(writer, children.length)
  for (const child of children) writeNode(writer, child)
}

function writeListHeader(writer: Writer, size: number): void {
  if (size > 0xffff) throw new Error(`list too long to encode: ${size}`)
  if (size === 0) writeByte(writer, TAGS.LIST_EMPTY)
  else if (size <= 0xff) {
    writeByte(writer, TAGS.LIST_8)
    writeByte(writer, size)
  } else {
    writeByte(writer, TAGS.LIST_16)
    writeUInt(writer, size, 2)
  }
}

/** Peers expect the first encoding that fits: token, packed nibbles or hex, JID, raw string. */
function writeText(writer: Writer, text: string): void {
  const token = text ? TOKEN_MAP.get(text) : undefined
  if (token) {
    if (token.dict !== undefined) writeByte(writer, TAGS.DICTIONARY_0 + token.dict)
    writeByte(writer, token.index)
    return
  }
  // A string with an "@" never packs, so that check is skipped.
  const jid = jidDecode(text)
  const packedForm = jid ? undefined : packedFormOf(text)
  if (packedForm) writePacked(writer, packedForm, text)
  else if (jid && isEncodedAsJid(text, jid)) writeJid(writer, jid)
  else writeRawText(writer, text)
}

/** Only upper-case hex is packed, since it decodes as upper case. */
function packedFormOf(text: string): number | undefined {
  if (text.length > TAGS.PACKED_MAX) return undefined
  if (/^[0-9.-]+$/.test(text)) return TAGS.NIBBLE_8
  return /^[0-9A-F]+$/.test(text) ? TAGS.HEX_8 : undefined
}

/**
 * A bare `user@server` round-trips with any server. A string with a device or agent may not, so it is encoded as a JID
 * only on one of the service's own servers: otherwise it may be an e-mail address or a sentence.
 */
function isEncodedAsJid(text: string, { user, server }: JidParts): boolean {
  const isBare = text.length === user.length + 1 + server.length
  return (isBare && server !== '' && !server.includes('@')) || JID_SERVERS.has(server)
}

/** A JID with a device encodes its server as a domain type; one without spells the server out. */
function writeJid(writer: Writer, { user, server, domainType, device }: JidParts): void {
  if (device === undefined) {
    writeByte(writer, TAGS.JID_PAIR)
    if (user) writeText(writer, user)
    else writeByte(writer, TAGS.LIST_EMPTY)
    writeText(writer, server)
  } else {
    if (device < 0 || device > 0xff) throw new Error(`device number out of range: ${device}`)
    writeByte(writer, TAGS.AD_JID)
    writeByte(writer, domainType)
    writeByte(writer, device)
    writeText(writer, user)
  }
}

/** Two characters per byte. An odd length is padded with 0xF and flagged in the high bit of the length byte. */
function writePacked(writer: Writer, form: number, text: string): void {
  const { length } = text
  writeByte(writer, form)
  writeByte(writer, ((length + 1) >> 1) | (length % 2 ? 0x80 : 0))
  for (let i = 0; i < length; i += 2) {
    const low = i + 1 < length ? digitCode(text.charCodeAt(i + 1)) : 0xf
    writeByte(writer, (digitCode(text.charCodeAt(i)) << 4) | low)
  }
}

/** "0" to "9" are 0 to 9. From 10 on come "-" and "." in nibble packing, "A" to "F" in hex packing. */
function digitCode(character: number): number {
  if (character >= 65) return character - 55
  return character >= 48 ? character - 48 : character - 35
}

function writeRawText(writer: Writer, text: string): void {
  const length = Buffer.byteLength(text)
  writeRawHeader(writer, length)
  reserve(writer, length)
  writer.bytes.write(text, writer.length)
  writer.length += length
}

function writeRaw(writer: Writer, bytes: Uint8Array): void {
  writeRawHeader(writer, bytes.length)
  reserve(writer, bytes.length)
  writer.bytes.set(bytes, writer.length)
  writer.length += bytes.length
}

function writeRawHeader(writer: Writer, length: number): void {
  if (length > 0xffffffff) throw new Error(`string too large to encode: ${length}`)
  if (length <= 0xff) {
    writeByte(writer, TAGS.BINARY_8)
    writeByte(writer, length)
  } else if (length <= 0xfffff) {
    writeByte(writer, TAGS.BINARY_20)
    writeUInt(writer, length, 3)
  } else {
    writeByte(writer, TAGS.BINARY_32)
    writeUInt(writer, length, 4)
  }
}

/** Big-endian. */
function writeUInt(writer: Writer, value: number, length: number): void {
  for (let shift = 8 * (length - 1); shift >= 0; shift -= 8) writeByte(writer, value >>> shift)
}

/** Keeps the low 8 bits of the value. */
function writeByte(writer: Writer, value: number): void {
  reserve(writer, 1)
  writer.bytes[writer.length++] = value
}

function reserve(writer: Writer, count: number): void {
  const needed = writer.length + count
  if (needed <= writer.bytes.length) return
  const grown = Buffer.allocUnsafe(Math.max(needed, writer.bytes.length * 2))
  grown.set(writer.bytes.subarray(0, writer.length))
  writer.bytes = grown
}
