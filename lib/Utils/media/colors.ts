/** An ARGB value from a number, or from hexadecimal digits. Without digits for its opacity a colour is opaque. */
export function assertColor(color: number | string): number {
  if (typeof color === 'number') return color >>> 0
  const digits = color.trim().replace('#', '')
  return Number.parseInt(digits.length > 6 ? digits : `FF${digits.padStart(6, '0')}`, 16) >>> 0
}
