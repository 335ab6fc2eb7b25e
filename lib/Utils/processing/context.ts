import type { proto } from '../../../ZIZidur'
import type { AuthenticationCreds, TransactionalKeyStore } from '../../Types/auth'
import type { CacheStore, SocketConfig } from '../../Types/config'
import type { ChatUpdate, ZodadezEvent, ZodadezEventMap } from '../../Types/events'
import type { Logger } from '../../Types/logger'
import type { WAMessage } from '../../Types/message'
import type { SignalRepository } from '../../Types/signal'

/** What the processing of a message needs of its socket. */
export interface MessageProcessingContext extends Pick<SocketConfig, 'options' | 'getMessage'> {
  /** True if this socket wants the history that the message announces. */
  shouldProcessHistoryMsg: boolean
  /** By id, the messages for which a placeholder resend was requested from the phone. */
  placeholderResendCache: CacheStore
  ev: { emit<E extends ZodadezEvent>(event: E, payload: ZodadezEventMap[E]): unknown }
  creds: AuthenticationCreds
  keyStore: TransactionalKeyStore
  signalRepository: SignalRepository
  logger?: Logger
  /** Aborted when the socket ends: downloads stop with it. */
  ended?: AbortSignal
}

/** A message being processed, with the chat update that it causes. */
export interface Processing {
  message: WAMessage
  /** Handlers add to it; it is emitted as 'chats.update' at the end. */
  chat: ChatUpdate & { id: string }
  context: Required<MessageProcessingContext>
}

/** Handles one type of protocol message. */
export type ProtocolHandler = (
  protocolMessage: proto.Message.ProtocolMessage,
  processing: Processing,
) => void | Promise<void>
