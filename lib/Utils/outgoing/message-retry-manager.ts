import { LRUCache } from 'lru-cache'
import { TimeMs } from '../../Defaults/constants'
import type { Logger } from '../../Types/logger'
import type { MessageContent } from '../../Types/message'

/** Why a device asks for a message again, as its receipt says. */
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

/** The two sides no longer share a session. */
const MAC_ERROR_CODES: ReadonlySet<RetryReason> = new Set([
  RetryReason.SignalErrorInvalidMessage,
  RetryReason.SignalErrorBadMac,
])

const RECENT_MESSAGES_SIZE = 512
const RECENT_PEER_REQUESTS_SIZE = 128
/** Retry receipts go out at four a second, so nobody can evict a counter within its TTL. */
const RETRY_HISTORY_SIZE = 5000
const RECREATE_SESSION_TIMEOUT = TimeMs.Hour
const PHONE_REQUEST_DELAY = 3000
/** No JID and no message id holds it. */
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
 * What one socket remembers of messages that somebody could not read: recently sent ones, to send them again; how often
 * that was tried; and what is still to be asked of the own phone.
 */
export class MessageRetryManager {
  /** By message id, the key of the latest recent message that has it. */
  readonly messageKeyIndex = new Map<string, string>()
  readonly recentMessagesMap = new LRUCache<string, RecentMessage>({
    max: RECENT_MESSAGES_SIZE,
    ttl: 5 * TimeMs.Minute,
    ttlAutopurge: true,
    dispose: (_, key) => this.messageKeyIndex.delete(key.slice(key.lastIndexOf(MESSAGE_KEY_SEPARATOR) + 1)),
  })
  /** Anybody can cause requests to the own phone. Kept apart, they evict no message that a guest may ask for. */
  readonly recentPeerRequests = new LRUCache<string, RecentMessage>({
    max: RECENT_PEER_REQUESTS_SIZE,
    ttl: 5 * TimeMs.Minute,
    ttlAutopurge: true,
  })
  /** By JID, when its session was last given up for a new one. */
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
      // Afterwards: an entry that this one replaced has taken its index with it
      this.messageKeyIndex.set(id, key)
    }
    this.logger.debug(`Added message to retry cache: ${to}/${id}`)
  }

  getRecentMessage(to: string, id: string): RecentMessage | undefined {
    const key = this.keyToString({ to, id })
    return this.recentMessagesMap.get(key) ?? this.recentPeerRequests.get(key)
  }

  removeRecentMessage(id: string): void {
    const key = this.messageKeyIndex.get(id)
    if (key === undefined) return
    this.recentMessagesMap.delete(key)
    this.messageKeyIndex.delete(id)
  }

  /** Decides whether a session is to be given up. Without a clear sign that it is broken, once an hour at most. */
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

  /** The code in a retry receipt; one that is not known counts as an unknown error. */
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

  /** Stops asking for a message. Unlike `markRetryFailed`, it leaves a recent message of that id where it is. */
  giveUpRetries(id: string): void {
    this.statistics.failedRetries++
    this.#forgetRetries(id)
  }

  #forgetRetries(id: string): void {
    this.retryCounters.delete(id)
    this.cancelPendingPhoneRequest(id)
  }

  /** Runs the task after a while, in which the message may still arrive by itself. The task reports its own failures. */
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
    this.messageKeyIndex.clear()
    this.sessionRecreateHistory.clear()
    this.retryCounters.clear()
    this.baseKeys.clear()
    for (const id of this.pendingPhoneRequests.keys()) this.cancelPendingPhoneRequest(id)
    this.statistics = noStatistics()
  }
}
