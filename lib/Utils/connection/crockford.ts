/** The pairing code's own alphabet: no 0, I, O or U, but L. */
const CROCKFORD_CHARACTERS = '123456789ABCDEFGHJKLMNPQRSTVWXYZ'

/** Five bits a character, high bits first; a last group of fewer bits is filled with zeros. */
export function bytesToCrockford(bytes: Uint8Array): string {
  const bits = Array.from(bytes, byte => byte.toString(2).padStart(8, '0')).join('')
  const groups = bits.match(/.{1,5}/g) ?? []
  return groups.map(group => CROCKFORD_CHARACTERS[Number.parseInt(group.padEnd(5, '0'), 2)]).join('')
}
