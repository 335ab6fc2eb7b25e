type Members<Inner, Own> = Omit<Inner, keyof Own> & Own

/**
 * The inner layer's members plus `own`. Copies property descriptors, since a spread would freeze getters like `user`.
 */
export function extendLayer<Inner extends object, Own extends object>(
  inner: Inner,
  own: Own,
): { [Name in keyof Members<Inner, Own>]: Members<Inner, Own>[Name] } {
  const members = { ...Object.getOwnPropertyDescriptors(inner), ...Object.getOwnPropertyDescriptors(own) }
  return Object.defineProperties({}, members) as Members<Inner, Own>
}
