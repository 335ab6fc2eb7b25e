import { pino, stdSerializers } from 'pino'
import type { Logger } from '../../Types/logger'

/** The default logger. */
export const logger: Logger = pino({
  timestamp: () => `,"time":"${new Date().toISOString()}"`,
  serializers: { error: stdSerializers.err },
})
