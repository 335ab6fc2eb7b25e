import { proto } from '../../ZIZidur'
import { makeSignalRepository } from '../Signal'
import type { SocketConfig } from '../Types/config'
import { logger } from '../Utils/common/logger'
import { Browsers } from '../Utils/connection/browser-utils'
import { DEFAULT_VERSION } from './constants'
import { settings } from './settings'

const { FULL } = proto.HistorySync.HistorySyncType

/** Defaults for every option that the caller leaves out. */
export const DEFAULT_CONNECTION_CONFIG: Omit<SocketConfig, 'auth'> = {
  version: DEFAULT_VERSION,
  browser: Browsers.macOS('Chrome'),
  // A getter, so the environment is consulted on each read. Spreading this object into another
  // calls it once and fixes the URL in the copy.
  get waWebSocketUrl() {
    return settings.chatUrl
  },
  connectTimeoutMs: 20_000,
  keepAliveIntervalMs: 30_000,
  logger: logger.child({ class: 'zodadez' }),
  emitOwnEvents: true,
  defaultQueryTimeoutMs: 60_000,
  customUploadHosts: [],
  retryRequestDelayMs: 250,
  maxMsgRetryCount: 5,
  fireInitQueries: true,
  markOnlineOnConnect: true,
  syncFullHistory: true,
  patchMessageBeforeSending: message => message,
  // Accepts each history type except FULL.
  shouldSyncHistoryMessage: ({ syncType }) => syncType !== FULL,
  shouldIgnoreJid: () => false,
  linkPreviewImageThumbnailWidth: 192,
  transactionOpts: { maxCommitRetries: 10, delayBetweenTriesMs: 3000 },
  generateHighQualityLinkPreview: false,
  enableAutoSessionRecreation: true,
  enableRecentMessageCache: true,
  options: {},
  appStateMacVerification: { patch: false, snapshot: false },
  countryCode: 'US',
  getMessage: async () => undefined,
  cachedGroupMetadata: async () => undefined,
  makeSignalRepository,
}
