import protobuf from 'protobufjs/minimal.js'
import { Long, toLong } from './long'

// In a bundle protobufjs may not find its optional `long` dependency, and would then round every 64-bit value.
protobuf.util.Long = Long
protobuf.configure()

/** A reader over a `Buffer`, so that bytes are `Buffer`s and strings use Node's native UTF-8 decoder. */
export type Reader = protobuf.Reader & { buf: Buffer }
export type Writer = protobuf.Writer

/** A scalar type's wire encoding, and its coercion from a plain value. */
export interface Scalar {
  wireType: 0 | 1 | 2 | 5
  read(reader: Reader): unknown
  write(writer: Writer, value: never): Writer
  /** Returns `undefined` when the value can't be coerced. */
  convert(value: unknown): unknown
}

const toUint32 = (value: unknown) => Number(value) >>> 0
const toInt32 = (value: unknown) => Number(value) | 0
const toUint64 = (value: unknown) => toLong(value, true)
const toInt64 = (value: unknown) => toLong(value, false)

/** The types that are neither messages nor enums. The schema's only fixed64 field, a timestamp, is read as signed. */
export const scalars: Record<string, Scalar> = {
  string: { wireType: 2, read: readText, write: writeText, convert: String },
  bytes: { wireType: 2, read: reader => reader.bytes(), write: writeBytes, convert: toBytes },
  bool: { wireType: 0, read: readBool, write: (writer, value) => writer.bool(value), convert: Boolean },
  uint32: { wireType: 0, read: readUint32, write: (writer, value) => writer.uint32(value), convert: toUint32 },
  int32: { wireType: 0, read: readInt32, write: (writer, value) => writer.int32(value), convert: toInt32 },
  fixed32: { wireType: 5, read: r => r.fixed32(), write: (writer, value) => writer.fixed32(value), convert: toUint32 },
  sfixed32: {
    wireType: 5,
    read: r => r.sfixed32(),
    write: (writer, value) => writer.sfixed32(value),
    convert: toInt32,
  },
  uint64: { wireType: 0, read: readUint64, write: (writer, value) => writer.uint64(value), convert: toUint64 },
  int64: { wireType: 0, read: readInt64, write: (writer, value) => writer.int64(value), convert: toInt64 },
  fixed64: { wireType: 1, read: r => r.sfixed64(), write: (writer, value) => writer.fixed64(value), convert: toInt64 },
  sfixed64: {
    wireType: 1,
    read: r => r.sfixed64(),
    write: (writer, value) => writer.sfixed64(value),
    convert: toInt64,
  },
  float: { wireType: 5, read: r => r.float(), write: (writer, value) => writer.float(value), convert: Number },
  double: { wireType: 1, read: r => r.double(), write: (writer, value) => writer.double(value), convert: Number },
}

export function openReader(bytes: Uint8Array | protobuf.Reader): Reader {
  if (!(bytes instanceof protobuf.Reader)) return new protobuf.BufferReader(asBuffer(bytes)) as Reader
  bytes.buf = asBuffer(bytes.buf)
  return bytes as Reader
}

export const openWriter = (): Writer => protobuf.Writer.create()

const asBuffer = (bytes: Uint8Array) =>
  Buffer.isBuffer(bytes) ? bytes : Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)

export const truncatedError = () => new RangeError('the record is cut short')

/** `reader.string()` would silently accept a truncated string. */
function readText(reader: Reader): string {
  const length = reader.uint32()
  const start = reader.pos
  reader.skip(length)
  return reader.buf.toString('utf8', start, reader.pos)
}

/** `writer.string()` would encode a lone surrogate as invalid UTF-8. */
function writeText(writer: Writer, value: string): Writer {
  return writer.bytes(Buffer.from(value))
}

/** Bytes that were loaded from a JSON file are base64 strings. */
function writeBytes(writer: Writer, value: Uint8Array | string): Writer {
  return writer.bytes(typeof value === 'string' ? fromBase64(value) : value)
}

/** protobufjs accepts a 64-bit varint that is truncated by the end of the input. */
function readLong(reader: Reader, unsigned: boolean): Long {
  const long = (unsigned ? reader.uint64() : reader.int64()) as Long
  if (reader.pos > reader.len || reader.buf[reader.pos - 1]! > 127) throw truncatedError()
  return long
}

function readUint64(reader: Reader) {
  return readLong(reader, true)
}

function readInt64(reader: Reader) {
  return readLong(reader, false)
}

/** Truncates a longer varint to 32 bits. `reader.int32()` would lose its position after one of 6 to 9 bytes. */
function readInt32(reader: Reader): number {
  return reader.buf[reader.pos]! < 128 ? reader.buf[reader.pos++]! : readLong(reader, false).low
}

function readUint32(reader: Reader): number {
  return readInt32(reader) >>> 0
}

function readBool(reader: Reader): boolean {
  return !readLong(reader, true).isZero()
}

/** Throws on invalid base64, which `Buffer.from` would silently skip. */
function fromBase64(text: string): Buffer {
  const bytes = Buffer.alloc(protobuf.util.base64.length(text))
  return bytes.subarray(0, protobuf.util.base64.decode(text, bytes, 0))
}

function toBytes(value: unknown): unknown {
  if (typeof value === 'string') return fromBase64(value)
  return (value as { length?: unknown }).length === undefined ? undefined : value
}
