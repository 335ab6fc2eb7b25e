import type { AuthenticationCreds, CurveKeyPair, TransactionalKeyStore } from '../../Types/auth'
import type { SocketConfig } from '../../Types/config'
import type { Logger } from '../../Types/logger'
import type { SignalRepository } from '../../Types/signal'
import { abortableWait } from '../../Utils/common/waiting'
import type { NoiseHandler } from '../../Utils/connection/noise-handler'
import type { EventBuffer } from '../../Utils/records/event-buffer'
import type { AbstractSocketClient } from '../Client'

export type EndHandler = (error: Error | undefined) => void | Promise<void>

/** The state of one connection attempt, shared by this layer's modules. Never reused. */
export interface Connection {
  readonly config: SocketConfig
  readonly logger: Logger
  /** The live record, one object for every layer and the app: merged in place, never copied. */
  readonly creds: AuthenticationCreds
  readonly keys: TransactionalKeyStore
  readonly signalRepository: SignalRepository
  readonly ws: AbstractSocketClient
  readonly ev: EventBuffer
  readonly noise: NoiseHandler
  readonly ephemeralKeyPair: CurveKeyPair
  /** Aborted when the socket ends. Every wait, timer and retry stops with it. */
  readonly ending: AbortController
  readonly endHandlers: EndHandler[]
  readonly requestIds: { prefix: string; next: number }
  /** Receives the errors of work that nobody awaits. */
  readonly onUnexpectedError: (error: unknown, context: string) => void
  /** Settles when the Noise handshake has finished or failed. */
  handshake: Promise<void>
  /** Settles when all data received so far has been decoded and routed. */
  reading: Promise<void>
  unreadBytes: number
  lastReceived: number
  /** The service's clock minus ours. */
  serverTimeOffsetMs: number
  qrTimer: NodeJS.Timeout | undefined
  /** Shared by concurrent callers. */
  preKeyUpload: Promise<void> | undefined
}

/** Waits for the transport's next event of this name. */
export const nextEvent = <T>(connection: Pick<Connection, 'ending' | 'ws'>, name: string, ms?: number): Promise<T> =>
  abortableWait<T>(connection.ending.signal, ms, resolve => {
    connection.ws.once(name, resolve)
    return () => connection.ws.off(name, resolve)
  })
