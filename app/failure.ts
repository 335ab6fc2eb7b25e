/** The message of a thrown value, else the value as a string. */
export const failureText = (failure: unknown): string => (failure as Error | undefined)?.message || String(failure)

export const stackOf = (failure: unknown): string | undefined => (failure as Error | undefined)?.stack
