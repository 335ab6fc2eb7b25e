import { toBase64 } from '../common/base64'

type Fields = Record<string, unknown>
const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const isBytes = (value: unknown): value is Uint8Array => value instanceof Uint8Array

const encodeBytes = (bytes: Uint8Array) => ({
  type: 'Buffer',
  data: toBase64(bytes),
})

/** Replacer and reviver for JSON with bytes, as the credentials folder stores it: {"type":"Buffer","data":base64}. */
export const BufferJSON = {
  /** Converts bytes while visiting their parent: `toJSON` runs before a replacer, and makes an array of numbers. */
  replacer(_key: string, value: unknown): unknown {
    if (isBytes(value)) return encodeBytes(value)
    if (!isRecord(value)) return value
    if (value.type === 'Buffer' && Array.isArray(value.data)) return encodeBytes(Buffer.from(value.data))
    if (!Object.values(value).some(isBytes)) return value
    return Object.fromEntries(
      Object.entries(value).map(([name, field]) => [name, isBytes(field) ? encodeBytes(field) : field]),
    )
  },

  reviver(_key: string, value: unknown): unknown {
    if (!isRecord(value)) return value
    if (value.type === 'Buffer' && typeof value.data === 'string') return Buffer.from(value.data, 'base64')
    return isPlainByteArray(value) ? Buffer.from(Object.values(value)) : value
  },
}

/** Plain `JSON.stringify` writes a Uint8Array as {"0":7,"1":44}. */
function isPlainByteArray(value: Fields): value is Record<string, number> {
  const keys = Object.keys(value)
  return keys.length > 0 && keys.every(key => /^\d+$/.test(key) && typeof value[key] === 'number')
}
