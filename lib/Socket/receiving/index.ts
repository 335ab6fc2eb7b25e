import { LRUCache } from 'lru-cache'
import { DEFAULT_CACHE_TTLS } from '../../Defaults/constants'
import type { SocketConfig } from '../../Types/config'
import type { ZodadezEvent, ZodadezEventMap } from '../../Types/events'
import type { WAMessageKey } from '../../Types/message'
import { makeMutex } from '../../Utils/common/make-mutex'
import { makeTimedCache } from '../../Utils/common/timed-cache'
import { processMessage } from '../../Utils/processing/process-message'
import { emit } from '../emit'
import { extendLayer, membersOf } from '../layer'
import { makeMessagesSocket } from '../sending'
import { sendMessageAck } from './acks'
import { findRecentMessage } from './answer-retries'
import { listenForCalls, rejectCall } from './calls'
import { keepTokenIndex, newTokenIndex } from './notifications/received-tokens'
import { newOfferedPreKeys } from './offered-pre-keys'
import { fetchMessageHistory, newPhoneRequestQuota, requestPlaceholderResend } from './phone-requests'
import { sendRetryRequest } from './retry-requests'
import { routeStanzas } from './routing'
import { makeQueueQuota } from './stanza-limits'
import type { ReceivingState } from './state'
import { resumeHistory } from './unfinished-history'
import { hasUnstored } from './unstored-messages'

export type MessagesRecvSocket = ReturnType<typeof makeMessagesRecvSocket>

const IDENTITY_DEBOUNCE_MS = 5000
const MAX_CALL_OFFERS = 256

/** Incoming messages, receipts, notifications and calls. */
export function makeMessagesRecvSocket(config: SocketConfig) {
  const inner = makeMessagesSocket(config)
  const { msgRetryCounterCache, callOfferCache } = config
  const receiving: ReceivingState = {
    inner,
    config,
    msgRetryCache: msgRetryCounterCache ?? makeTimedCache({ seconds: DEFAULT_CACHE_TTLS.MSG_RETRY }),
    callOfferCache:
      callOfferCache ?? makeTimedCache({ seconds: DEFAULT_CACHE_TTLS.CALL_OFFER, maxEntries: MAX_CALL_OFFERS }),
    identityAssertDebounce: new LRUCache({ max: 1000, ttl: IDENTITY_DEBOUNCE_MS, ttlAutopurge: true }),
    retryMutex: makeMutex(),
    renewalMutex: makeMutex(),
    isPausedForRetry: false,
    unstoredMessages: [],
    unstoredSenders: new Set(),
    queueQuota: makeQueueQuota(sender => receiving.isPausedForRetry || hasUnstored(receiving, sender)),
    offeredPreKeys: newOfferedPreKeys(),
    phoneRequests: newPhoneRequestQuota(),
    inFlight463Recoveries: new Set(),
    tokenIndex: newTokenIndex(),
    sendActiveReceipts: false,
  }

  processUpserted(receiving)
  routeStanzas(receiving)
  listenForCalls(receiving)
  inner.ev.on('connection.update', ({ isOnline }) => {
    if (isOnline === undefined) return
    receiving.sendActiveReceipts = isOnline
    config.logger.trace(`sendActiveReceipts set to "${isOnline}"`)
  })
  resumeHistory(receiving)
  keepTokenIndex(receiving)
  inner.registerSocketEndHandler(async () => {
    // Wait for the message being decrypted: its key is used up, so it must still be emitted
    await inner.messageMutex.mutex(() => {})
    if (!msgRetryCounterCache) receiving.msgRetryCache.flushAll()
    if (!callOfferCache) receiving.callOfferCache.flushAll()
    receiving.identityAssertDebounce.clear()
    receiving.offeredPreKeys.repeated.clear()
    receiving.sendActiveReceipts = false
  })

  const own = membersOf(receiving)
  return extendLayer(inner, {
    sendMessageAck: own(sendMessageAck),
    sendRetryRequest: own(sendRetryRequest),
    rejectCall: own(rejectCall),
    fetchMessageHistory: own(fetchMessageHistory),
    requestPlaceholderResend: own(requestPlaceholderResend),
  })
}

/** Wires `processMessage` into the chats layer, so that upserted messages update chats, settings and history. */
function processUpserted(receiving: ReceivingState): void {
  const { inner, config } = receiving
  const { ended, signalRepository, placeholderResendCache, authState } = inner
  const { logger, options } = config
  const context = {
    ev: {
      emit<E extends ZodadezEvent>(event: E, payload: ZodadezEventMap[E]): void {
        // Another stanza may have flushed during the download, and only the buffer merges chat settings into history
        if (event === 'messaging-history.set' && !inner.ev.isBuffering()) inner.ev.buffer()
        emit(inner, event, payload)
      },
    },
    ended,
    creds: authState.creds,
    keyStore: authState.keys,
    signalRepository,
    placeholderResendCache,
    logger,
    options,
    // What another of our devices has sent may still be in the event buffer, unknown to the application
    getMessage: async (key: WAMessageKey) => (await config.getMessage(key)) ?? findRecentMessage(receiving, key),
  }
  inner.processMessagesWith((message, { shouldProcessHistoryMsg }) =>
    processMessage(message, { ...context, shouldProcessHistoryMsg }),
  )
}
