import { EventEmitter } from 'node:events'
import type { SocketConfig } from '../../Types/config'

export type TransportConfig = Pick<SocketConfig, 'connectTimeoutMs' | 'options' | 'agent'>

/**
 * One connection to the chat endpoint. It is also the emitter on which every layer listens for stanzas, hence no
 * listener limit.
 */
export abstract class AbstractSocketClient extends EventEmitter {
  abstract readonly isOpen: boolean
  abstract readonly isClosed: boolean
  abstract readonly isClosing: boolean
  abstract readonly isConnecting: boolean
  /** Counts all received data, including that of incomplete messages. */
  abstract readonly bytesRead: number

  constructor(
    readonly url: URL,
    readonly config: TransportConfig,
  ) {
    super()
    this.setMaxListeners(0)
  }

  abstract connect(): void
  abstract close(): Promise<void>
  /** Backpressure: stops reading from the network until `resume`. */
  abstract pause(): void
  abstract resume(): void
  /** Destroys the connection, discarding unwritten data. */
  abstract terminate(): void
  /** Returns `false` if there is no connection; `written` is then never called. */
  abstract send(data: Uint8Array, written: (error?: Error | null) => void): boolean
}
