import type { Agent } from 'node:https'
import type { proto } from '../../ZIZidur'
import type { AuthState, TransactionOptions } from './auth'
import type { GroupMetadata } from './group'
import type { MediaRequestOptions } from './http'
import type { Logger } from './logger'
import type { MessageContent, WAMessageKey } from './message'
import type { PnToLIDFunc, SignalAuth, SignalRepository } from './signal'

/** Primary, secondary and tertiary version of the client that the service sees. */
export type VersionTriple = [number, number, number]
/** Operating system, browser and system version shown on the phone's list of linked devices. */
export type BrowserIdentity = [string, string, string]

/** A caller-supplied cache. Unlike its own caches, a socket does not flush it when it ends. */
export interface CacheStore {
  get<T>(key: string): T | undefined | Promise<T | undefined>
  set<T>(key: string, value: T): unknown
  del(key: string): unknown
  flushAll(): unknown
  /** Batch operations, used if the cache has them. */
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
  /** Also emit events for the messages and app-state patches that this socket sends. */
  emitOwnEvents: boolean
  /** 0 disables the timeout. */
  defaultQueryTimeoutMs: number
  customUploadHosts: { hostname: string; maxContentLengthBytes?: number }[]
  retryRequestDelayMs: number
  maxMsgRetryCount: number
  fireInitQueries: boolean
  auth: AuthState
  markOnlineOnConnect: boolean
  /** An explicit `undefined` omits the field from the registration payload. */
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
  /** An explicit `undefined` omits the country from the user agent. */
  countryCode: string | undefined
  /**
   * Looks up a stored message. For a retry receipt, `asker` lists the requesting device's known JIDs (PN and LID). The
   * result is resent into the key's chat (`remoteJid`, or its other JID `remoteJidAlt`), so return only a message that
   * belongs to that chat: anything else would leak to the asker.
   */
  getMessage: (key: WAMessageKey, asker?: string[]) => Promise<MessageContent | undefined>
  cachedGroupMetadata: (jid: string) => Promise<GroupMetadata | undefined>
  makeSignalRepository: (auth: SignalAuth, logger: Logger, pnToLIDFunc?: PnToLIDFunc) => SignalRepository

  printQRInTerminal?: boolean
  qrTimeout?: number
  mobile?: boolean
  agent?: Agent
  fetchAgent?: Agent
  pushName?: string
  msgRetryCounterCache?: CacheStore
  callOfferCache?: CacheStore
  userDevicesCache?: CacheStore
  mediaCache?: Pick<CacheStore, 'get' | 'set'>
  placeholderResendCache?: CacheStore
}

/** One message for all recipients, or one per recipient. */
export type PatchedMessage = MessageContent | { recipientJid: string; message: MessageContent }[]

/** The argument of `makeWASocket`: only `auth` is required. */
export type SocketOptions = Partial<SocketConfig> & { auth: AuthState }
