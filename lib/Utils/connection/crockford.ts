/** Not quite Crockford's base32: the pairing code has no 0, I, O or U, but has L. */
const CROCKFORD_CHARACTERS = '123456789ABCDEFGHJKLMNPQRSTVWXYZ'

/** Five bits per character, high bits first; the last group is padded with zeros. */
export function bytesToCrockford(bytes: Uint8Array): string {
  const bits = Array.from(bytes, byte => byte.toString(2).padStart(8, '0')).join('')
  const groups = bits.match(/.{1,5}/g) ?? []
  return groups.map(group => CROCKFORD_CHARACTERS[Number.parseInt(group.padEnd(5, '0'), 2)]).join('')
}
