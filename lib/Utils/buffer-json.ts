type Fields = Record<string, unknown>
const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** JSON with bytes in it, as every file of the credentials folder holds it: {"type":"Buffer","data":base64}. */
export const BufferJSON = {
  replacer(_key: string, value: unknown): unknown {
    // A Buffer has already turned itself into a list of numbers when it arrives here
    const bytes = isRecord(value) && value.type === 'Buffer' && Array.isArray(value.data) ? value.data : value
    if (bytes === value && !(value instanceof Uint8Array)) return value
    return { type: 'Buffer', data: Buffer.from(bytes as Uint8Array).toString('base64') }
  },

  reviver(_key: string, value: unknown): unknown {
    if (!isRecord(value)) return value
    if (value.type === 'Buffer' && typeof value.data === 'string') return Buffer.from(value.data, 'base64')
    return isPlainByteArray(value) ? Buffer.from(Object.values(value)) : value
  },
}

/** Plain byte arrays that went through ordinary JSON read {"0":7,"1":44}. */
function isPlainByteArray(value: Fields): value is Record<string, number> {
  const keys = Object.keys(value)
  return keys.length > 0 && keys.every(key => /^\d+$/.test(key) && typeof value[key] === 'number')
}
