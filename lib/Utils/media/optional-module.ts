/**
 * Loads a module that a device may have or not; it fails when there is none.
 * The name is a value, so neither the compiler nor the phone bundle looks for the module beforehand.
 */
export const loadOptionalModule = (name: string) => import(name)
