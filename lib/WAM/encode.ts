import type { BinaryInfo, WAMEventData, WAMValue } from './binary-info'
import { FLAG_BYTE, FLAG_EVENT, FLAG_EXTENDED, FLAG_FIELD, FLAG_GLOBAL, WEB_EVENTS, WEB_GLOBALS } from './constants'

/** Encodes all events as one metrics buffer. Also stores its chunks in `info.buffer`. */
export function encodeWAM(info: BinaryInfo): Uint8Array {
  info.buffer = [header(info), ...info.events.flatMap(eventRecords)]
  return Buffer.concat(info.buffer)
}

/** The sequence number is big-endian; every other number in the buffer is little-endian. */
function header({ protocolVersion, sequence }: BinaryInfo): Buffer {
  const bytes = Buffer.from('WAM\0\x01\0\0\0', 'latin1')
  bytes.writeUInt8(protocolVersion, 3)
  bytes.writeUInt16BE(sequence, 5)
  return bytes
}

function eventRecords(entry: Record<string, WAMEventData>): Buffer[] {
  const [name, data] = Object.entries(entry)[0] ?? ['', undefined]
  const event = WEB_EVENTS.find(known => known.name === name)
  if (!event || !data) throw new Error(`unknown metrics event "${name}"`)

  const props = Object.entries(data.props)
  const flagsOf = (flags: number, isLast: boolean) => (isLast ? flags | FLAG_EXTENDED : flags)
  return [
    ...Object.entries(data.globals).map(([global, value]) => record(FLAG_GLOBAL, globalId(global), value)),
    record(flagsOf(FLAG_EVENT, !props.length), event.id, -event.weight),
    ...props.map(([prop, value], index) => {
      const field = Object.hasOwn(event.props, prop) ? event.props[prop] : undefined
      if (!field) throw new Error(`unknown field "${prop}" of the metrics event "${name}"`)
      if (value === null) throw new Error('missing')
      return record(flagsOf(FLAG_FIELD, index === props.length - 1), field[0], value)
    }),
  ]
}

function globalId(name: string): number {
  const global = WEB_GLOBALS.find(known => known.name === name)
  if (!global) throw new Error(`unknown global metrics attribute "${name}"`)
  return global.id
}

/** Layout: one byte with the value kind (high nibble) and the flags (low nibble), the id, the value. */
function record(flags: number, id: number, value: WAMValue): Buffer {
  const [kind, bytes] = encodeValue(value)
  if (id < 256) return Buffer.concat([Buffer.from([flags | (kind << 4), id]), bytes])

  const start = Buffer.from([flags | FLAG_BYTE | (kind << 4), 0, 0])
  start.writeUInt16LE(id, 1)
  return Buffer.concat([start, bytes])
}

/** The smallest kind that holds the value, and the value's bytes. */
function encodeValue(value: WAMValue): [kind: number, bytes: Buffer] {
  if (value === null) return [0, Buffer.alloc(0)]
  if (typeof value === 'boolean') return encodeNumber(Number(value))
  if (typeof value === 'number') return encodeNumber(value)
  if (typeof value === 'string') return encodeText(Buffer.from(value, 'utf8'))
  throw new Error('missing')
}

function encodeNumber(value: number): [kind: number, bytes: Buffer] {
  if (value === 0) return [1, Buffer.alloc(0)]
  if (value === 1) return [2, Buffer.alloc(0)]

  const bytes = Buffer.alloc(8)
  if (!Number.isInteger(value) || value < -0x8000_0000 || value > 0x7fff_ffff) {
    bytes.writeDoubleLE(value)
    return [7, bytes]
  }
  bytes.writeInt32LE(value)
  if (value >= -0x80 && value <= 0x7f) return [3, bytes.subarray(0, 1)]
  if (value >= -0x8000 && value <= 0x7fff) return [4, bytes.subarray(0, 2)]
  return [5, bytes.subarray(0, 4)]
}

function encodeText(text: Buffer): [kind: number, bytes: Buffer] {
  const length = Buffer.alloc(4)
  length.writeUInt32LE(text.length)
  if (text.length < 0x100) return [8, Buffer.concat([length.subarray(0, 1), text])]
  if (text.length < 0x1_0000) return [9, Buffer.concat([length.subarray(0, 2), text])]
  return [10, Buffer.concat([length, text])]
}
