import { openReader } from './wire'

/**
 * Splits the entries of one repeated message field off an encoded message, without decoding them. A peer may send
 * thousands: each can then be decoded separately, and a malformed one does not affect the others.
 */
export function splitRecords(bytes: Uint8Array, fieldNumber: number): { records: Uint8Array[]; rest: Uint8Array } {
  const reader = openReader(bytes)
  const tagOfRecords = (fieldNumber << 3) | 2
  const records: Uint8Array[] = []
  const rest: Uint8Array[] = []
  let restStart = 0
  while (reader.pos < reader.len) {
    const start = reader.pos
    const tag = reader.uint32()
    if (tag === tagOfRecords) {
      rest.push(bytes.subarray(restStart, start))
      records.push(reader.bytes())
      restStart = reader.pos
    } else {
      reader.skipType(tag & 7)
    }
  }
  rest.push(bytes.subarray(restStart))
  return { records, rest: Buffer.concat(rest) }
}
