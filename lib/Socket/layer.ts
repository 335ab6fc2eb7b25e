type Members<Inner, Own> = Omit<Inner, keyof Own> & Own

/**
 * All members of the inner layer plus these. Getters stay getters: a spread would keep for ever what `user` gave at
 * construction.
 */
export function extendLayer<Inner extends object, Own extends object>(
  inner: Inner,
  own: Own,
): { [Name in keyof Members<Inner, Own>]: Members<Inner, Own>[Name] } {
  const members = { ...Object.getOwnPropertyDescriptors(inner), ...Object.getOwnPropertyDescriptors(own) }
  return Object.defineProperties({}, members) as Members<Inner, Own>
}
