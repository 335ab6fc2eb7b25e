/**
 * The logger that the engine needs; any pino logger fits. Errors are logged under both `err` and `error`, so pino needs
 * its error serializer for `error` too, or it prints them as `{}`.
 */
export interface Logger {
  level: string
  child(fields: Record<string, unknown>): Logger
  trace: LogFunction
  debug: LogFunction
  info: LogFunction
  warn: LogFunction
  error: LogFunction
}

export interface LogFunction {
  (fields: object, message?: string): void
  (message: string): void
}
