import { promisify } from 'node:util'
import { inflate } from 'node:zlib'
import { USER_SERVER } from '../Defaults/settings'
import { DOUBLE_BYTE_TOKENS, SINGLE_BYTE_TOKENS, TAGS } from './constants'
import { getServerFromDomainType, jidEncode } from './jid-utils'
import type { BinaryNode } from './types'

/** The bit in a frame's flags byte that marks the rest as a zlib stream. */
const COMPRESSED = 2

/** Limits on what one frame can expand to, against decompression bombs and deep nesting. */
const MAX_INFLATED_BYTES = 64 * 1024 * 1024
const MAX_LEVELS = 100
const MAX_ITEMS = 2_000_000

interface Reader {
  bytes: Buffer
  /** Position of the next byte. */
  at: number
  tokens: Tokens
  /** The items declared by all lists so far, plus JIDs nested in JIDs. Checked against `MAX_ITEMS`. */
  items: number
}

interface Tokens {
  SINGLE_BYTE_TOKENS: readonly string[]
  DOUBLE_BYTE_TOKENS: readonly (readonly string[])[]
}

export async function decodeBinaryNode(frame: Uint8Array): Promise<BinaryNode> {
  return decodeDecompressedBinaryNode(await decompressingIfRequired(frame))
}

const inflateAsync = promisify<Uint8Array, { maxOutputLength: number }, Buffer>(inflate)

export async function decompressingIfRequired(frame: Uint8Array): Promise<Uint8Array> {
  const [flags] = frame
  if (flags === undefined) throw new Error('end of stream')
  const rest = frame.subarray(1)
  if (!(flags & COMPRESSED)) return rest
  const inflated = await inflateAsync(rest, { maxOutputLength: MAX_INFLATED_BYTES })
  // A short result is a view of zlib's 16 kB chunk, all of which a queued stanza would retain
  return inflated.length < inflated.buffer.byteLength ? Buffer.from(inflated) : inflated
}

/** Decodes the node at `indexRef.index` and advances the index past it. */
export function decodeDecompressedBinaryNode(
  bytes: Uint8Array,
  tokens: Tokens = { SINGLE_BYTE_TOKENS, DOUBLE_BYTE_TOKENS },
  indexRef = { index: 0 },
): BinaryNode {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  const reader: Reader = { bytes: buffer, at: indexRef.index, tokens, items: 0 }
  const node = readNode(reader, 1)
  indexRef.index = reader.at
  return node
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
  if (isRawForm(form)) return readRaw(reader, form)
  if (!isListForm(form)) return readText(reader, form)

  const children: BinaryNode[] = []
  for (let left = readListSize(reader, form); left > 0; left--) children.push(readNode(reader, level + 1))
  return children
}

const isListForm = (form: number) => form === TAGS.LIST_8 || form === TAGS.LIST_EMPTY || form === TAGS.LIST_16

function readListSize(reader: Reader, form: number): number {
  if (!isListForm(form)) throw new Error(`invalid tag for list size: ${form}`)
  const size = form === TAGS.LIST_EMPTY ? 0 : form === TAGS.LIST_8 ? readByte(reader) : readUInt(reader, 2)
  countItems(reader, size)
  return size
}

function countItems(reader: Reader, count: number): void {
  reader.items += count
  if (reader.items > MAX_ITEMS) throw new Error('stanza has too many items')
}

/** Reads a plain string, or a JID, whose parts are read recursively. */
function readText(reader: Reader, form = readByte(reader), level = 0): string {
  const isJid = form === TAGS.JID_PAIR || (form >= TAGS.INTEROP_JID && form <= TAGS.AD_JID)
  return isJid ? readJid(reader, form, level) : readPlainText(reader, form)
}

function readJid(reader: Reader, form: number, level: number): string {
  if (level === MAX_LEVELS) throw new Error('address nested too deeply')
  if (level > 0) countItems(reader, 1)

  if (form === TAGS.JID_PAIR) {
    const user = readPart(reader, level)
    const server = readPart(reader, level)
    if (!server) throw new Error(`invalid jid pair: ${user}, ${server}`)
    return `${user}@${server}`
  }
  if (form === TAGS.AD_JID) {
    const server = getServerFromDomainType(USER_SERVER, readByte(reader))
    const device = readByte(reader)
    return jidEncode(readPart(reader, level), server, device)
  }
  if (form === TAGS.FB_JID) return `${readPart(reader, level)}:${readUInt(reader, 2)}@${readPart(reader, level)}`

  const user = readPart(reader, level)
  const device = readUInt(reader, 2)
  const integrator = readUInt(reader, 2)
  return `${integrator}-${user}:${device}@${readInteropServer(reader)}`
}

const readPart = (reader: Reader, level: number) => readText(reader, readByte(reader), level + 1)

/**
 * The server is optional: bytes that are no string are left for the next read. It is never read as a JID, since
 * backtracking over those would re-read the same bytes at every nesting level.
 */
function readInteropServer(reader: Reader): string {
  const start = reader.at
  try {
    return readPlainText(reader, readByte(reader))
  } catch {
    reader.at = start
    return 'interop'
  }
}

function readPlainText(reader: Reader, form: number): string {
  if (form < TAGS.DICTIONARY_0) return reader.tokens.SINGLE_BYTE_TOKENS[form]!
  if (form <= TAGS.DICTIONARY_3) return readDoubleByteToken(reader, form - TAGS.DICTIONARY_0)
  if (form === TAGS.NIBBLE_8) return readPacked(reader, NIBBLE_PAIRS)
  if (form === TAGS.HEX_8) return readPacked(reader, HEX_PAIRS)
  if (isRawForm(form)) return readRaw(reader, form).toString('utf8')
  throw new Error(`invalid string with tag: ${form}`)
}

function readDoubleByteToken(reader: Reader, dict: number): string {
  const dictionary = reader.tokens.DOUBLE_BYTE_TOKENS[dict]
  if (!dictionary) throw new Error(`Invalid double token dict (${dict})`)
  const index = readByte(reader)
  const token = dictionary[index]
  if (token === undefined) throw new Error(`Invalid double token (${index})`)
  return token
}

/** A table of the two characters for each packed byte; `undefined` where a nibble is invalid. */
const pairsOf = (symbols: (string | undefined)[]) =>
  Array.from({ length: 256 }, (_, byte) => {
    const [high, low] = [symbols[byte >> 4], symbols[byte & 0xf]]
    return high && low && high + low
  })
const HEX_PAIRS = pairsOf([...'0123456789ABCDEF'])
const NIBBLE_PAIRS = pairsOf([...'0123456789-.', undefined, undefined, undefined, '\0'])

/** The high bit of the length byte marks the last nibble as padding. */
function readPacked(reader: Reader, pairs: typeof HEX_PAIRS): string {
  const length = readByte(reader)
  const isOdd = length > 0x7f
  let text = ''
  for (let left = length & 0x7f; left > 0; left--) {
    const byte = readByte(reader)
    const pair = pairs[byte] ?? invalidNibble(byte)
    text += isOdd && left === 1 ? pair.charAt(0) : pair
  }
  // Flatten the string: V8 keeps a concatenation as a rope of all its pieces, 4 kB for the longest.
  return text.length > 24 ? Buffer.from(text, 'latin1').toString('latin1') : text
}

function invalidNibble(byte: number): never {
  const high = byte >> 4
  throw new Error(`invalid nibble: ${high >= 12 && high < 15 ? high : byte & 0xf}`)
}

const isRawForm = (form: number) => form >= TAGS.BINARY_8 && form <= TAGS.BINARY_32

function readRaw(reader: Reader, form: number): Buffer {
  const length =
    form === TAGS.BINARY_8
      ? readByte(reader)
      : form === TAGS.BINARY_20
        ? readUInt(reader, 3) & 0xfffff
        : readUInt(reader, 4)
  const start = reader.at
  if (start + length > reader.bytes.length) throw new Error('end of stream')
  reader.at += length
  return reader.bytes.subarray(start, reader.at)
}

function readUInt(reader: Reader, length: number): number {
  let value = 0
  for (let left = length; left > 0; left--) value = value * 256 + readByte(reader)
  return value
}

function readByte(reader: Reader): number {
  const byte = reader.bytes[reader.at++]
  if (byte === undefined) throw new Error('end of stream')
  return byte
}
