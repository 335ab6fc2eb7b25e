import type { Agent } from 'node:https'
import type { proto } from '../../ZIZidur'
import type { AuthenticationCreds, AuthState, TransactionalKeyStore, TransactionOptions } from './auth'
import type { LIDMapping } from './events'
import type { GroupMetadata } from './group'
import type { MediaRequestOptions } from './http'
import type { Logger } from './logger'
import type { MessageContent, WAMessageKey } from './message'
import type { SignalRepository } from './signal'

/** Primary, secondary and tertiary version of the client that the service sees. */
export type VersionTriple = [number, number, number]
/** Operating system, browser and system version shown on the phone's list of linked devices. */
export type BrowserIdentity = [string, string, string]

/** A cache that the caller may bring; the engine never closes one it was given. */
export interface CacheStore {
  get<T>(key: string): T | undefined | Promise<T | undefined>
  set<T>(key: string, value: T): unknown
  del(key: string): unknown
  flushAll(): unknown
  /** Many at once, where the cache can do that. */
  mget?<T>(keys: string[]): Record<string, T | undefined> | Promise<Record<string, T | undefined>>
  mset?<T>(entries: { key: string; value: T }[]): unknown
}

export interface SocketConfig {
  version: VersionTriple
  browser: BrowserIdentity
  waWebSocketUrl: string | URL
  connectTimeoutMs: number
  keepAliveIntervalMs: number
  logger: Logger
  /** Report own sent messages and own app-state changes as events too. */
  emitOwnEvents: boolean
  /** 0 sets no limit. */
  defaultQueryTimeoutMs: number
  customUploadHosts: { hostname: string; maxContentLengthBytes?: number }[]
  retryRequestDelayMs: number
  maxMsgRetryCount: number
  fireInitQueries: boolean
  auth: AuthState
  markOnlineOnConnect: boolean
  /** Given as `undefined`, the registration says nothing about it. */
  syncFullHistory: boolean | undefined
  patchMessageBeforeSending: (
    message: MessageContent,
    recipientJids?: string[],
  ) => PatchedMessage | Promise<PatchedMessage>
  shouldSyncHistoryMessage: (notification: proto.Message.HistorySyncNotification) => boolean
  shouldIgnoreJid: (jid: string) => boolean | undefined
  linkPreviewImageThumbnailWidth: number
  transactionOpts: TransactionOptions
  generateHighQualityLinkPreview: boolean
  enableAutoSessionRecreation: boolean
  enableRecentMessageCache: boolean
  options: MediaRequestOptions
  appStateMacVerification: { patch: boolean; snapshot: boolean }
  /** Given as `undefined`, the user agent names no country. */
  countryCode: string | undefined
  /**
   * Looks up a message. When a device asks to have it sent again, `asker` is all addresses by which that is known, and
   * the message goes into the key's chat (`remoteJid`, also known as `remoteJidAlt`): give only one that stood there.
   */
  getMessage: (key: WAMessageKey, asker?: string[]) => Promise<MessageContent | undefined>
  cachedGroupMetadata: (jid: string) => Promise<GroupMetadata | undefined>
  makeSignalRepository: (
    auth: { creds: AuthenticationCreds; keys: TransactionalKeyStore },
    logger: Logger,
    pnToLIDFunc?: (pns: string[]) => Promise<LIDMapping[] | undefined>,
  ) => SignalRepository

  printQRInTerminal?: boolean
  qrTimeout?: number
  mobile?: boolean
  agent?: Agent
  fetchAgent?: Agent
  pushName?: string
  msgRetryCounterCache?: CacheStore
  callOfferCache?: CacheStore
  userDevicesCache?: CacheStore
  mediaCache?: CacheStore
  placeholderResendCache?: CacheStore
}

/** One message for all, or one for each of them. */
export type PatchedMessage = MessageContent | { recipientJid: string; message: MessageContent }[]

/** What a caller of `makeWASocket` must give, and may. */
export type SocketOptions = Partial<SocketConfig> & { auth: AuthState }
