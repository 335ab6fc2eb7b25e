import { pino, stdSerializers } from 'pino'
import type { Logger } from '../../Types/logger'

/** The logger of every socket that does not bring its own. */
export const logger: Logger = pino({
  timestamp: () => `,"time":"${new Date().toISOString()}"`,
  serializers: { error: stdSerializers.err },
})
