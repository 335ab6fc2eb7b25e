/** Returns a function that binds `context` as an operation's first argument, making it a member of a layer. */
export const membersOf =
  <Context>(context: Context) =>
  <Args extends unknown[], Result>(operation: (context: Context, ...args: Args) => Result) =>
  (...args: Args): Result =>
    operation(context, ...args)
