import { promisify } from 'node:util'
import { inflate } from 'node:zlib'
import { USER_SERVER } from '../Defaults/settings'
import * as dictionary from './constants'
import { TAGS } from './constants'
import { getServerFromDomainType, jidEncode } from './jid-utils'
import type { BinaryNode } from './types'

/** Bit of the flags byte that opens a frame: the rest is a zlib stream. */
const COMPRESSED = 2

/** What a frame may make us hold, however small it arrives. */
const MAX_INFLATED_BYTES = 64 * 1024 * 1024
const MAX_LEVELS = 100
const MAX_ITEMS = 4_000_000

type Tokens = Pick<typeof dictionary, 'SINGLE_BYTE_TOKENS' | 'DOUBLE_BYTE_TOKENS'>

interface Reader {
  bytes: Buffer
  /** Position of the next byte; the caller's own record, so it learns where the node ended. */
  position: { index: number }
  tokens: Tokens
  /** Items announced by all lists so far. */
  items: number
}

export async function decodeBinaryNode(frame: Uint8Array): Promise<BinaryNode> {
  return decodeDecompressedBinaryNode(await decompressingIfRequired(frame))
}

const inflateAsync = promisify<Uint8Array, { maxOutputLength: number }, Buffer>(inflate)

export async function decompressingIfRequired(frame: Uint8Array): Promise<Uint8Array> {
  const [flags] = frame
  if (flags === undefined) throw new Error('end of stream')
  const rest = frame.subarray(1)
  return flags & COMPRESSED ? inflateAsync(rest, { maxOutputLength: MAX_INFLATED_BYTES }) : rest
}

export function decodeDecompressedBinaryNode(
  bytes: Uint8Array,
  tokens: Tokens = dictionary,
  indexRef = { index: 0 },
): BinaryNode {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  return readNode({ bytes: buffer, position: indexRef, tokens, items: 0 }, 1)
}

/** A node is a list: its tag, a name and a value for each attribute, and, when the size is even, its content. */
function readNode(reader: Reader, level: number): BinaryNode {
  if (level > MAX_LEVELS) throw new Error('stanza nested too deeply')
  const size = readListSize(reader, readByte(reader))
  const tag = readText(reader)
  if (size === 0 || tag === '') throw new Error('invalid node')

  const attrs: BinaryNode['attrs'] = {}
  for (let left = (size - 1) >> 1; left > 0; left--) {
    const name = readText(reader)
    attrs[name] = readText(reader)
  }
  return size % 2 === 0 ? { tag, attrs, content: readContent(reader, level) } : { tag, attrs }
}

function readContent(reader: Reader, level: number): BinaryNode['content'] {
  const form = readByte(reader)
  switch (form) {
    case TAGS.LIST_EMPTY:
    case TAGS.LIST_8:
    case TAGS.LIST_16: {
      const children: BinaryNode[] = []
      for (let left = readListSize(reader, form); left > 0; left--) children.push(readNode(reader, level + 1))
      return children
    }
    case TAGS.BINARY_8:
    case TAGS.BINARY_20:
    case TAGS.BINARY_32: {
      const length = readRawLength(reader, form)
      const start = take(reader, length)
      return reader.bytes.subarray(start, start + length)
    }
    default:
      return readText(reader, form)
  }
}

function readListSize(reader: Reader, form: number): number {
  const size = listSize(reader, form)
  reader.items += size
  if (reader.items > MAX_ITEMS) throw new Error('stanza has too many items')
  return size
}

function listSize(reader: Reader, form: number): number {
  if (form === TAGS.LIST_EMPTY) return 0
  if (form === TAGS.LIST_8) return readByte(reader)
  if (form === TAGS.LIST_16) return readUInt16(reader)
  throw new Error(`invalid tag for list size: ${form}`)
}

/** Any text: a JID in one of its four forms, whose parts are texts again, or a plain one. */
function readText(reader: Reader, form = readByte(reader), level = 0): string {
  if (level > MAX_LEVELS) throw new Error('address nested too deeply')
  const readPart = () => readText(reader, readByte(reader), level + 1)
  switch (form) {
    case TAGS.JID_PAIR: {
      const user = readPart()
      const server = readPart()
      if (!server) throw new Error(`invalid jid pair: ${user}, ${server}`)
      return `${user}@${server}`
    }
    case TAGS.AD_JID: {
      const domainType = readByte(reader)
      const device = readByte(reader)
      return jidEncode(readPart(), getServerFromDomainType(USER_SERVER, domainType), device)
    }
    case TAGS.FB_JID:
      return `${readPart()}:${readUInt16(reader)}@${readPart()}`
    case TAGS.INTEROP_JID: {
      const user = readPart()
      const device = readUInt16(reader)
      const integrator = readUInt16(reader)
      return `${integrator}-${user}:${device}@${readInteropServer(reader)}`
    }
    default:
      return readPlainText(reader, form)
  }
}

/**
 * The server may be missing here: whatever is no text is left for the next read. It is never a JID itself;
 * trying those too would read the same bytes again at every level.
 */
function readInteropServer(reader: Reader): string {
  const { index } = reader.position
  try {
    return readPlainText(reader, readByte(reader))
  } catch {
    reader.position.index = index
    return 'interop'
  }
}

function readPlainText(reader: Reader, form: number): string {
  const { SINGLE_BYTE_TOKENS, DOUBLE_BYTE_TOKENS } = reader.tokens
  if (form < TAGS.DICTIONARY_0) return SINGLE_BYTE_TOKENS[form]!
  if (form <= TAGS.DICTIONARY_3) {
    const dictionary = DOUBLE_BYTE_TOKENS[form - TAGS.DICTIONARY_0]
    if (!dictionary) throw new Error(`Invalid double token dict (${form - TAGS.DICTIONARY_0})`)
    const index = readByte(reader)
    const token = dictionary[index]
    if (token === undefined) throw new Error(`Invalid double token (${index})`)
    return token
  }
  switch (form) {
    case TAGS.BINARY_8:
    case TAGS.BINARY_20:
    case TAGS.BINARY_32: {
      const length = readRawLength(reader, form)
      const start = take(reader, length)
      return reader.bytes.toString('utf8', start, start + length)
    }
    case TAGS.HEX_8:
      return readPacked(reader, digits => digits.toUpperCase())
    case TAGS.NIBBLE_8:
      return readPacked(reader, digits => digits.replace(/[a-f]/g, nibbleSymbol))
    default:
      throw new Error(`invalid string with tag: ${form}`)
  }
}

/** Two characters a byte. The high bit of the length says that the last one only fills up. */
function readPacked(reader: Reader, toText: (hexDigits: string) => string): string {
  const length = readByte(reader)
  const start = take(reader, length & 0x7f)
  const text = toText(reader.bytes.toString('hex', start, reader.position.index))
  return length & 0x80 ? text.slice(0, -1) : text
}

function nibbleSymbol(hexDigit: string): string {
  if (hexDigit === 'a') return '-'
  if (hexDigit === 'b') return '.'
  if (hexDigit === 'f') return '\0'
  throw new Error(`invalid nibble: ${Number.parseInt(hexDigit, 16)}`)
}

function readRawLength(reader: Reader, form: number): number {
  if (form === TAGS.BINARY_8) return readByte(reader)
  if (form === TAGS.BINARY_20) return reader.bytes.readUIntBE(take(reader, 3), 3) & 0xfffff
  return reader.bytes.readUInt32BE(take(reader, 4))
}

const readByte = (reader: Reader): number => reader.bytes[take(reader, 1)]!
const readUInt16 = (reader: Reader): number => reader.bytes.readUInt16BE(take(reader, 2))

/** Moves past the next bytes and says where they begin. */
function take({ bytes, position }: Reader, count: number): number {
  const start = position.index
  if (start + count > bytes.length) throw new Error('end of stream')
  position.index = start + count
  return start
}
