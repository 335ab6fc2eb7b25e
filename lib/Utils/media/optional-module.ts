/**
 * Imports an optional dependency; rejects if it is not installed. The specifier is a variable, so neither the compiler
 * nor the bundler tries to resolve it.
 */
export const loadOptionalModule = (name: string) => import(name)
