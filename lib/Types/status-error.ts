/** The error that callers are meant to handle: `output.statusCode` classifies it, `data` holds the details. */
export class StatusError extends Error {
  override readonly name = 'StatusError'
  readonly output: { readonly statusCode: number }
  declare readonly data: unknown

  constructor(message: string, { statusCode = 500, data = null }: { statusCode?: number; data?: unknown } = {}) {
    super(message)
    this.output = { statusCode }
    // Loggers print enumerable properties: show a server error code, but hide records, which may hold keys or text
    Object.defineProperty(this, 'data', { value: data, enumerable: typeof data === 'number' })
  }
}

export const isStatusError = (error: unknown): error is StatusError => error instanceof StatusError

/** The status code of a `StatusError`; `undefined` for anything else. */
export const statusCodeOf = (error: unknown): number | undefined =>
  isStatusError(error) ? error.output.statusCode : undefined
