/** What a failure says of itself: its message, else its text form. */
export const failureText = (failure: unknown): string => (failure as Error | undefined)?.message || String(failure)

export const stackOf = (failure: unknown): string | undefined => (failure as Error | undefined)?.stack
