import { openReader } from './wire'

/**
 * Takes the records of one repeated field out of an encoded record. What a peer sends can hold thousands of them: each
 * can then be decoded in its own time, and a broken one harms no other.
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
