import { TAGS, TOKEN_MAP } from './constants'
import { JID_SERVERS, type JidParts, jidDecode } from './jid-utils'
import type { BinaryNode } from './types'

/** Flags byte that opens a frame: what we send is never compressed. */
const UNCOMPRESSED = 0

interface Writer {
  bytes: Buffer
  length: number
}

export function encodeBinaryNode(node: BinaryNode): Uint8Array {
  const writer: Writer = { bytes: Buffer.allocUnsafe(2048), length: 0 }
  writeBytes(writer, UNCOMPRESSED)
  writeNode(writer, node)
  return writer.bytes.subarray(0, writer.length)
}

/** A node is a list: its tag, a name and a value for each attribute, and its content if it has any. */
function writeNode(writer: Writer, { tag, attrs, content }: BinaryNode): void {
  if (!tag) throw new Error('Invalid node: tag cannot be undefined')
  const attributes = Object.entries(attrs ?? {}).filter(([, value]) => typeof value === 'string')

  writeListHeader(writer, 1 + 2 * attributes.length + (content === undefined ? 0 : 1))
  writeText(writer, tag)
  for (const [name, value] of attributes) {
    writeText(writer, name)
    writeText(writer, value!)
  }

  if (typeof content === 'string') writeText(writer, content)
  else if (content instanceof Uint8Array) writeRaw(writer, content)
  else if (Array.isArray(content)) writeChildren(writer, content)
  else if (content !== undefined) {
    throw new Error(`invalid children for header "${tag}": ${String(content)} (${typeof content})`)
  }
}

/** Callers build lists with gaps, `condition && node`; the gaps are left out. Text or bytes in a list are an error. */
function writeChildren(writer: Writer, content: BinaryNode[]): void {
  const children = content.filter(
    child => child && (child.tag || typeof child === 'string' || (child as unknown) instanceof Uint8Array),
  )
  writeListHeader(writer, children.length)
  for (const child of children) writeNode(writer, child)
}

function writeListHeader(writer: Writer, size: number): void {
  if (size > 0xffff) throw new Error(`list too long to encode: ${size}`)
  if (size === 0) writeBytes(writer, TAGS.LIST_EMPTY)
  else if (size <= 0xff) writeBytes(writer, TAGS.LIST_8, size)
  else writeBytes(writer, TAGS.LIST_16, size >> 8, size)
}

/** The first form that fits is the one that peers expect. */
function writeText(writer: Writer, text: string): void {
  const token = text ? TOKEN_MAP.get(text) : undefined
  if (token) {
    if (token.dict === undefined) writeBytes(writer, token.index)
    else writeBytes(writer, TAGS.DICTIONARY_0 + token.dict, token.index)
  } else if (/^[\d.-]{1,127}$/.test(text)) writePacked(writer, TAGS.NIBBLE_8, text)
  else if (/^[\dA-F]{1,127}$/.test(text)) writePacked(writer, TAGS.HEX_8, text)
  else {
    const jid = text.includes('@') ? jidDecode(text) : undefined
    if (jid && travelsAsJid(text, jid)) writeJid(writer, jid)
    else writeRaw(writer, Buffer.from(text))
  }
}

/**
 * Addresses on the service's own servers do. On any other one the text may as well be an e-mail address or a
 * sentence, so it must be one that reads back unchanged: a bare `user@server`.
 */
function travelsAsJid(text: string, { user, server }: JidParts): boolean {
  return JID_SERVERS.has(server) || (server !== '' && !server.includes('@') && text === `${user}@${server}`)
}

/** With a device the server is told by its domain type; without one it is written out. */
function writeJid(writer: Writer, { user, server, domainType, device }: JidParts): void {
  if (device === undefined) {
    writeBytes(writer, TAGS.JID_PAIR)
    if (user) writeText(writer, user)
    else writeBytes(writer, TAGS.LIST_EMPTY)
    writeText(writer, server)
  } else {
    if (device < 0 || device > 0xff) throw new Error(`device number out of range: ${device}`)
    writeBytes(writer, TAGS.AD_JID, domainType, device)
    writeText(writer, user)
  }
}

function writePacked(writer: Writer, form: number, text: string): void {
  writeBytes(writer, form, ((text.length + 1) >> 1) | (text.length % 2 ? 0x80 : 0))
  for (let i = 0; i < text.length; i += 2) {
    const low = i + 1 < text.length ? digitCode(text.charCodeAt(i + 1)) : 0xf
    writeBytes(writer, (digitCode(text.charCodeAt(i)) << 4) | low)
  }
}

/** "0" to "9" are 0 to 9. From 10 on the codes are "-" and "." in a nibble text, "A" to "F" in a hexadecimal one. */
function digitCode(character: number): number {
  if (character >= 65) return character - 55
  return character >= 48 ? character - 48 : character - 35
}

function writeRaw(writer: Writer, bytes: Uint8Array): void {
  const { length } = bytes
  if (length > 0xffffffff) throw new Error(`string too large to encode: ${length}`)
  if (length <= 0xff) writeBytes(writer, TAGS.BINARY_8, length)
  else if (length <= 0xfffff) writeBytes(writer, TAGS.BINARY_20, length >> 16, length >> 8, length)
  else writeBytes(writer, TAGS.BINARY_32, length >>> 24, length >> 16, length >> 8, length)
  reserve(writer, length)
  writer.bytes.set(bytes, writer.length)
  writer.length += length
}

/** Each value is cut to its low 8 bits. */
function writeBytes(writer: Writer, ...bytes: number[]): void {
  reserve(writer, bytes.length)
  for (const byte of bytes) writer.bytes[writer.length++] = byte
}

function reserve(writer: Writer, count: number): void {
  const needed = writer.length + count
  if (needed <= writer.bytes.length) return
  const grown = Buffer.allocUnsafe(Math.max(needed, writer.bytes.length * 2))
  grown.set(writer.bytes.subarray(0, writer.length))
  writer.bytes = grown
}
