/**
 * What the engine asks of a logger: a message, or fields and a message. Any pino logger fits. Errors come as `err` and as
 * `error`; pino needs its error serializer for the second name too, or it writes them empty.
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
