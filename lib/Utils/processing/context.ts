import type { proto } from '../../../ZIZidur'
import type { AuthenticationCreds, TransactionalKeyStore } from '../../Types/auth'
import type { CacheStore, SocketConfig } from '../../Types/config'
import type { ChatUpdate, ZodadezEvent, ZodadezEventMap } from '../../Types/events'
import type { Logger } from '../../Types/logger'
import type { WAMessage } from '../../Types/message'
import type { SignalRepository } from '../../Types/signal'

/** What the processing of a message needs of its socket. */
export interface MessageProcessingContext extends Pick<SocketConfig, 'options' | 'getMessage'> {
  /** The message announces history that this socket wants. */
  shouldProcessHistoryMsg: boolean
  /** Messages whose content the phone was asked for, by id. */
  placeholderResendCache: CacheStore
  ev: { emit<E extends ZodadezEvent>(event: E, payload: ZodadezEventMap[E]): unknown }
  creds: AuthenticationCreds
  keyStore: TransactionalKeyStore
  signalRepository: SignalRepository
  logger?: Logger
  /** Aborted when the socket ends: downloads stop with it. */
  ended?: AbortSignal
}

/** A message under way, with what it changes in its chat. */
export interface Processing {
  message: WAMessage
  /** The change, for the steps to add to. The app hears of it at the end. */
  chat: ChatUpdate & { id: string }
  context: Required<MessageProcessingContext>
}

/** Does what one type of protocol message asks. */
export type ProtocolHandler = (
  protocolMessage: proto.Message.ProtocolMessage,
  processing: Processing,
) => void | Promise<void>
