/** A 64-bit integer as the protobuf codec returns it. */
interface LongLike {
  low: number
  toNumber?(): number
}

/** The low `width` bytes of a number, high byte first. */
export function encodeBigEndian(value: number, width = 4): Uint8Array {
  const bytes = Buffer.alloc(Math.max(width, 4))
  bytes.writeUInt32BE(value >>> 0, bytes.length - 4)
  return new Uint8Array(bytes.subarray(bytes.length - width))
}

export function toNumber(value: LongLike | number | null | undefined): number {
  if (typeof value === 'object' && value !== null) return value.toNumber ? value.toNumber() : value.low
  return value || 0
}

export const unixTimestampSeconds = (date: Date = new Date()): number => Math.floor(date.getTime() / 1000)
