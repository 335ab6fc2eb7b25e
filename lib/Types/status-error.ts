/** The one error that callers are meant to act on: its code says what to do, its data what it was about. */
export class StatusError extends Error {
  override readonly name = 'StatusError'
  readonly output: { readonly statusCode: number }
  declare readonly data: unknown

  constructor(message: string, { statusCode = 500, data = null }: { statusCode?: number; data?: unknown } = {}) {
    super(message)
    this.output = { statusCode }
    // Loggers print the members that they can list: the service's code, but no record, which may hold keys or texts
    Object.defineProperty(this, 'data', { value: data, enumerable: typeof data === 'number' })
  }
}

export const isStatusError = (error: unknown): error is StatusError => error instanceof StatusError

/** The status code of an error, or nothing when it carries none. */
export const statusCodeOf = (error: unknown): number | undefined =>
  isStatusError(error) ? error.output.statusCode : undefined
