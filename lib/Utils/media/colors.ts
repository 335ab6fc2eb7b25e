/** Converts a number or hex string to ARGB, opaque without alpha digits. Despite the name it validates nothing. */
export function assertColor(color: number | string): number {
  if (typeof color === 'number') return color >>> 0
  const digits = color.trim().replace('#', '')
  return Number.parseInt(digits.length > 6 ? digits : `FF${digits.padStart(6, '0')}`, 16) >>> 0
}
