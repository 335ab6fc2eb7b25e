import Long from 'long'

export { Long }

/** The 32-bit halves of a 64-bit integer, as in a `Long` or in one that was stored as JSON. */
export interface Bits {
  low: number
  high: number
}

const isBits = (value: unknown): value is Bits =>
  typeof value === 'object' &&
  typeof (value as Bits | null)?.low === 'number' &&
  typeof (value as Bits).high === 'number'

/** The nearest double. Signedness comes from the field's type, not from the value's own `unsigned` flag. */
export function longToNumber(value: unknown, unsigned = false): number {
  if (!isBits(value)) return Number(value)
  const high = unsigned ? value.high >>> 0 : value.high | 0
  return high * 2 ** 32 + (value.low >>> 0)
}

/** The exact decimal string. Avoids `Long.toString`, which is slow: it divides repeatedly. */
export function longToString(value: unknown, unsigned = false): string {
  if (!isBits(value)) return String(value)
  const number = longToNumber(value, unsigned)
  if (Number.isSafeInteger(number)) return String(number)
  const bits = (BigInt(value.high >>> 0) << 32n) | BigInt(value.low >>> 0)
  return String(unsigned ? bits : BigInt.asIntN(64, bits))
}

/** A `Long` from a number, a decimal string or `{ low, high }`. */
export function toLong(value: unknown, unsigned: boolean): Long {
  if (typeof value === 'string') return Long.fromString(value, unsigned)
  if (isBits(value)) return Long.fromBits(value.low, value.high, unsigned)
  const number = Number(value)
  const long = Long.fromNumber(number, unsigned && number > 0)
  return unsigned ? long.toUnsigned() : long
}
