import type { AuthenticationCreds, TransactionalKeyStore } from '../Types/auth'
import type { CacheStore, SocketConfig } from '../Types/config'
import type { EventEmitter } from '../Types/events'
import type { WAMessage } from '../Types/message'
import type { SignalRepository } from '../Types/signal'

/** What the processing of a message needs of its socket. */
export interface MessageProcessingContext extends Pick<SocketConfig, 'logger' | 'options' | 'getMessage'> {
  /** The message announces history that this socket wants. */
  shouldProcessHistoryMsg: boolean
  /** Messages whose content the phone was asked for, by id. */
  placeholderResendCache: CacheStore
  ev: EventEmitter
  creds: AuthenticationCreds
  keyStore: TransactionalKeyStore
  signalRepository: SignalRepository
  /** Aborted when the socket ends: downloads stop with it. */
  ended: AbortSignal
}

/** Turns a message that everyone has heard of into the events that follow from it. Not built yet. */
export async function processMessage(_message: WAMessage, _context: MessageProcessingContext): Promise<void> {}
