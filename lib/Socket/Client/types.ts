import { EventEmitter } from 'node:events'
import type { SocketConfig } from '../../Types/config'

export type TransportConfig = Pick<SocketConfig, 'connectTimeoutMs' | 'options' | 'agent'>

/**
 * One connection to the service's chat endpoint. It is also the emitter on which every layer listens for stanzas, so
 * the number of listeners has no limit.
 */
export abstract class AbstractSocketClient extends EventEmitter {
  abstract readonly isOpen: boolean
  abstract readonly isClosed: boolean
  abstract readonly isClosing: boolean
  abstract readonly isConnecting: boolean

  constructor(
    readonly url: URL,
    readonly config: TransportConfig,
  ) {
    super()
    this.setMaxListeners(0)
  }

  abstract connect(): void
  abstract close(): Promise<void>
  /** Backpressure: nothing more is taken from the network until `resume`. */
  abstract pause(): void
  abstract resume(): void
  /** Drops the connection, with all that it has not written yet. */
  abstract terminate(): void
  /** Tells whether there is a connection at all; without one `written` is never called. */
  abstract send(data: Uint8Array, written: (error?: Error | null) => void): boolean
}
