/** Makes members of a layer from the functions of its subjects. What they take first is given here, once. */
export const membersOf =
  <Context>(context: Context) =>
  <Args extends unknown[], Result>(operation: (context: Context, ...args: Args) => Result) =>
  (...args: Args): Result =>
    operation(context, ...args)
