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

/** Returns a function that binds `context` as an operation's first argument, making it a member of a layer. */
export const membersOf =
  <Context>(context: Context) =>
  <Args extends unknown[], Result>(operation: (context: Context, ...args: Args) => Result) =>
  (...args: Args): Result =>
    operation(context, ...args)
