import { LRUCache } from 'lru-cache'
import { TimeMs } from '../../Defaults/constants'
import type { Logger } from '../../Types/logger'
import type { MessageContent } from '../../Types/message'

/** The error code in a retry receipt. */
export enum RetryReason {
  UnknownError,
  SignalErrorNoSession,
  SignalErrorInvalidKey,
  SignalErrorInvalidKeyId,
  SignalErrorInvalidMessage,
  SignalErrorInvalidSignature,
  SignalErrorFutureMessage,
  SignalErrorBadMac,
  SignalErrorInvalidSession,
  SignalErrorInvalidMsgKey,
  BadBroadcastEphemeralSetting,
  UnknownCompanionNoPrekey,
  AdvFailure,
  StatusRevokeDelay,
}

/** These mean that the two sides' sessions have diverged. */
const MAC_ERROR_CODES: ReadonlySet<RetryReason> = new Set([
  RetryReason.SignalErrorInvalidMessage,
  RetryReason.SignalErrorBadMac,
])

const RECENT_MESSAGES_SIZE = 512
const RECENT_PEER_REQUESTS_SIZE = 128
/** By default retry receipts go out at four a second, so nobody can evict a counter within its TTL. */
const RETRY_HISTORY_SIZE = 5000
const RECREATE_SESSION_TIMEOUT = TimeMs.Hour
const PHONE_REQUEST_DELAY = 3000
/** Occurs in no JID and no message id. */
const MESSAGE_KEY_SEPARATOR = '\0'

export interface RecentMessage {
  message: MessageContent
  timestamp: number
}

const noStatistics = () => ({
  totalRetries: 0,
  successfulRetries: 0,
  failedRetries: 0,
  mediaRetries: 0,
  sessionRecreations: 0,
  phoneRequests: 0,
})

/**
 * One socket's retry state: recently sent messages, to answer retry receipts; retry counters; and pending resend
 * requests to our own phone.
 */
export class MessageRetryManager {
  /** From a message id to the key of its latest entry in `recentMessagesMap`. */
  readonly messageKeyIndex = new Map<string, string>()
  readonly recentMessagesMap = new LRUCache<string, RecentMessage>({
    max: RECENT_MESSAGES_SIZE,
    ttl: 5 * TimeMs.Minute,
    ttlAutopurge: true,
    dispose: (_, key) => this.messageKeyIndex.delete(key.slice(key.lastIndexOf(MESSAGE_KEY_SEPARATOR) + 1)),
  })
  /** Anybody can trigger requests to our phone. Cached apart, they evict no message that a guest may need resent. */
  readonly recentPeerRequests = new LRUCache<string, RecentMessage>({
    max: RECENT_PEER_REQUESTS_SIZE,
    ttl: 5 * TimeMs.Minute,
    ttlAutopurge: true,
  })
  /** By JID, when its session was last recreated. */
  readonly sessionRecreateHistory = new LRUCache<string, number>({
    max: RETRY_HISTORY_SIZE,
    ttl: 2 * RECREATE_SESSION_TIMEOUT,
    ttlAutopurge: true,
  })
  readonly retryCounters = new LRUCache<string, number>({
    max: RETRY_HISTORY_SIZE,
    ttl: 15 * TimeMs.Minute,
    ttlAutopurge: true,
    updateAgeOnGet: true,
  })
  /** By session and message. A resend that finds the same base key again shows that the session did not change. */
  readonly baseKeys = new LRUCache<string, Uint8Array>({ max: 1024, ttl: 15 * TimeMs.Minute, ttlAutopurge: true })
  readonly pendingPhoneRequests = new Map<string, NodeJS.Timeout>()
  statistics = noStatistics()

  constructor(
    readonly logger: Logger,
    readonly maxMsgRetryCount: number,
  ) {}

  keyToString({ to, id }: { to: string; id: string }): string {
    return `${to}${MESSAGE_KEY_SEPARATOR}${id}`
  }

  addRecentMessage(to: string, id: string, message: MessageContent): void {
    const key = this.keyToString({ to, id })
    const recent = { message, timestamp: Date.now() }
    if (message.protocolMessage?.peerDataOperationRequestMessage) {
      this.recentPeerRequests.set(key, recent)
    } else {
      this.recentMessagesMap.set(key, recent)
      // After the `set`: replacing an entry runs `dispose`, which deletes this index entry
      this.messageKeyIndex.set(id, key)
    }
    this.logger.debug(`Added message to retry cache: ${to}/${id}`)
  }

  getRecentMessage(to: string, id: string): RecentMessage | undefined {
    const key = this.keyToString({ to, id })
    return this.recentMessagesMap.get(key) ?? this.recentPeerRequests.get(key)
  }

  removeRecentMessage(id: string): void {
    this.recentMessagesMap.delete(this.messageKeyIndex.get(id) ?? '')
  }

  /** Decides whether to recreate a session: always if it is missing or on a MAC error, otherwise at most hourly. */
  shouldRecreateSession(
    jid: string,
    hasSession: boolean,
    errorCode?: RetryReason,
  ): { reason: string; recreate: boolean } {
    const recreate = (reason: string) => {
      this.sessionRecreateHistory.set(jid, Date.now())
      this.statistics.sessionRecreations++
      return { reason, recreate: true }
    }
    if (!hasSession) return recreate("we don't have a Signal session with them")

    if (errorCode !== undefined && this.isMacError(errorCode)) {
      const errorName = RetryReason[errorCode]
      this.logger.warn({ jid, errorCode: errorName }, 'MAC error detected, forcing immediate session recreation')
      return recreate(`MAC error (code ${errorCode}: ${errorName}), immediate session recreation`)
    }
    const last = this.sessionRecreateHistory.get(jid)
    if (last === undefined || Date.now() - last > RECREATE_SESSION_TIMEOUT) {
      return recreate('retry count > 1 and over an hour since last recreation')
    }
    return { reason: '', recreate: false }
  }

  /** The error code of a retry receipt; an unrecognised number maps to `UnknownError`. */
  parseRetryErrorCode(text: string | undefined): RetryReason | undefined {
    const code = Number.parseInt(text ?? '', 10)
    if (Number.isNaN(code)) return undefined
    return code in RetryReason ? code : RetryReason.UnknownError
  }

  isMacError(code: RetryReason | undefined): boolean {
    return code !== undefined && MAC_ERROR_CODES.has(code)
  }

  incrementRetryCount(id: string): number {
    const count = this.getRetryCount(id) + 1
    this.retryCounters.set(id, count)
    this.statistics.totalRetries++
    return count
  }

  getRetryCount(id: string): number {
    return this.retryCounters.get(id) ?? 0
  }

  hasExceededMaxRetries(id: string): boolean {
    return this.getRetryCount(id) >= this.maxMsgRetryCount
  }

  markRetrySuccess(id: string): void {
    this.statistics.successfulRetries++
    this.#forgetRetries(id)
    this.removeRecentMessage(id)
  }

  markRetryFailed(id: string): void {
    this.giveUpRetries(id)
    this.removeRecentMessage(id)
  }

  /** Stops retrying a message. Unlike `markRetryFailed`, it keeps a recent message with that id in the cache. */
  giveUpRetries(id: string): void {
    this.statistics.failedRetries++
    this.#forgetRetries(id)
  }

  #forgetRetries(id: string): void {
    this.retryCounters.delete(id)
    this.cancelPendingPhoneRequest(id)
  }

  /** Runs the task after a delay, in which the message may still arrive. The task must handle its own errors. */
  schedulePhoneRequest(id: string, task: () => unknown, delay = PHONE_REQUEST_DELAY): void {
    this.cancelPendingPhoneRequest(id)
    const timer = setTimeout(() => {
      this.pendingPhoneRequests.delete(id)
      this.statistics.phoneRequests++
      task()
    }, delay)
    this.pendingPhoneRequests.set(id, timer)
    this.logger.debug(`Scheduled phone request for message ${id} with ${delay}ms delay`)
  }

  cancelPendingPhoneRequest(id: string): void {
    const timer = this.pendingPhoneRequests.get(id)
    if (!timer) return
    clearTimeout(timer)
    this.pendingPhoneRequests.delete(id)
    this.logger.debug(`Cancelled pending phone request for message ${id}`)
  }

  saveBaseKey(address: string, id: string, baseKey: Uint8Array): void {
    this.baseKeys.set(`${address}:${id}`, baseKey)
  }

  hasSameBaseKey(address: string, id: string, baseKey: Uint8Array): boolean {
    const saved = this.baseKeys.get(`${address}:${id}`)
    return saved !== undefined && Buffer.from(saved).equals(baseKey)
  }

  deleteBaseKey(address: string, id: string): void {
    this.baseKeys.delete(`${address}:${id}`)
  }

  clear(): void {
    this.recentMessagesMap.clear()
    this.recentPeerRequests.clear()
    this.sessionRecreateHistory.clear()
    this.retryCounters.clear()
    this.baseKeys.clear()
    for (const id of this.pendingPhoneRequests.keys()) this.cancelPendingPhoneRequest(id)
    this.statistics = noStatistics()
  }
}
