import { proto } from '../../../ZIZidur'
import { HISTORY_SYNC_PAUSED_TIMEOUT_MS } from '../../Defaults/constants'
import type { AuthenticationCreds } from '../../Types/auth'
import { ALL_WA_PATCH_NAMES, SyncState } from '../../Types/chat'
import type { HistorySet } from '../../Types/events'
import { startTimeout } from '../../Utils/common/timing'
import { emit, reportErrors } from '../emit'
import type { ChatsState, InitialSync } from './state'

const WAIT_FOR_HISTORY_MS = 20_000
const { INITIAL_BOOTSTRAP, RECENT } = proto.HistorySync.HistorySyncType

const newHistorySyncStatus = () => ({ initialBootstrapComplete: false, recentSyncComplete: false })

export const newInitialSync = (): InitialSync => ({
  syncState: SyncState.Connecting,
  cancelWait: undefined,
  historySyncPausedTimeout: undefined,
  historySyncStatus: newHistorySyncStatus(),
  deliveredChats: new Map(),
})

/** The offline queue has been delivered: buffer events until the history sync, unless none is expected. */
export function awaitInitialSync(chats: ChatsState): void {
  const { core, config, initialSync } = chats
  const { logger } = config
  if (initialSync.syncState !== SyncState.Connecting) return

  initialSync.syncState = SyncState.AwaitingInitialSync
  // Forget statuses emitted for the offline queue, so that later history emits them again
  initialSync.historySyncStatus = newHistorySyncStatus()
  clearTimeout(initialSync.historySyncPausedTimeout)
  logger.info('Connection is now AwaitingInitialSync, buffering events')
  core.ev.buffer()

  if (!config.shouldSyncHistoryMessage({ syncType: RECENT })) {
    logger.info('History sync is disabled by config, not waiting for notification. Transitioning to Online.')
    goOnlineNextTurn(chats)
  } else if (core.authState.creds.accountSyncCounter > 0) {
    logger.info('Reconnection with existing sync data, skipping history sync wait. Transitioning to Online.')
    goOnlineNextTurn(chats)
  } else {
    logger.info('First connection, awaiting history sync notification with a 20s timeout.')
    initialSync.cancelWait = startTimeout(() => {
      logger.warn('Timeout in AwaitingInitialSync, forcing state to Online and flushing buffer')
      goOnline(chats)
      incrementSyncCounter(chats)
    }, WAIT_FOR_HISTORY_MS)
  }
}

/** A history sync notification ends the wait, whether or not its type is wanted. */
export function endWaitForHistory(chats: ChatsState, isWanted: boolean): void {
  const { config, initialSync } = chats
  if (initialSync.syncState !== SyncState.AwaitingInitialSync) return
  initialSync.cancelWait?.()
  if (isWanted) {
    initialSync.syncState = SyncState.Syncing
    config.logger.info('Transitioned to Syncing state')
  } else {
    config.logger.info('History sync skipped, transitioning to Online state and flushing buffer')
    goOnline(chats)
  }
}

/**
 * Syncs all collections while in the Syncing state; on failure, the next history notification retries. The flush waits
 * for `historyProcessing`, so that the buffer can merge chat settings into their chats.
 */
export async function doAppStateSync(chats: ChatsState, historyProcessing?: Promise<void>): Promise<void> {
  const { config, initialSync, blockedCollections } = chats
  if (initialSync.syncState !== SyncState.Syncing) return
  blockedCollections.clear()
  config.logger.info('Doing app state sync')
  try {
    await chats.resyncAppState(ALL_WA_PATCH_NAMES, true)
  } catch (error) {
    // No settings will come, so the history has nothing to wait for
    void Promise.allSettled([historyProcessing]).then(() => flush(chats))
    throw error
  }
  await Promise.allSettled([historyProcessing])
  // The socket may have ended, or a later message's sync may have finished first
  if (initialSync.syncState !== SyncState.Syncing) return
  config.logger.info('App state sync complete, transitioning to Online state and flushing buffer')
  goOnline(chats)
  incrementSyncCounter(chats)
}

/** Any live stanza flushes the buffer, so chats may be emitted before the app-state sync has brought their settings. */
export function recordDeliveredChats({ initialSync }: ChatsState, { chats }: HistorySet): void {
  if (initialSync.syncState === SyncState.Online) return
  for (const { id, lastMessageRecvTimestamp } of chats) {
    if (id) initialSync.deliveredChats.set(id, { lastMessageRecvTimestamp })
  }
}

/** Resyncs the collections that were blocked on a missing app-state key, once a key arrives. */
export function resumeBlockedCollections(chats: ChatsState, { myAppStateKeyId }: Partial<AuthenticationCreds>): void {
  const { core, config, initialSync, blockedCollections } = chats
  if (!myAppStateKeyId || !blockedCollections.size) return
  // While syncing, a key share resyncs all collections anyway; other updates must not clear the blocked set
  if (initialSync.syncState === SyncState.Syncing) return
  const collections = [...blockedCollections]
  blockedCollections.clear()
  config.logger.info({ collections }, 'app state sync key arrived, re-syncing blocked collections')
  chats.resyncAppState(collections, false).catch(error => core.onUnexpectedError(error, 'blocked collections resync'))
}

/** Emits "messaging-history.status" once per sync type: when it is complete, or when recent history has stalled. */
export function emitHistoryStatus(
  chats: ChatsState,
  { syncType, progress }: proto.Message.HistorySyncNotification,
): void {
  const { core, initialSync } = chats
  const { historySyncStatus } = initialSync
  if (syncType === INITIAL_BOOTSTRAP && !historySyncStatus.initialBootstrapComplete) {
    historySyncStatus.initialBootstrapComplete = true
    emit(chats.core, 'messaging-history.status', { syncType: INITIAL_BOOTSTRAP, status: 'complete', explicit: true })
  }
  if (syncType !== RECENT || historySyncStatus.recentSyncComplete) return

  clearTimeout(initialSync.historySyncPausedTimeout)
  const report = (status: 'complete' | 'paused') => {
    historySyncStatus.recentSyncComplete = true
    emit(chats.core, 'messaging-history.status', { syncType: RECENT, status, explicit: status === 'complete' })
  }
  if (progress === 100) report('complete')
  else if (!core.ended.aborted) {
    initialSync.historySyncPausedTimeout = setTimeout(() => report('paused'), HISTORY_SYNC_PAUSED_TIMEOUT_MS)
  }
}

export function stopInitialSync({ initialSync }: ChatsState): void {
  initialSync.cancelWait?.()
  clearTimeout(initialSync.historySyncPausedTimeout)
  initialSync.syncState = SyncState.Connecting
}

function goOnline(chats: ChatsState): void {
  chats.initialSync.syncState = SyncState.Online
  release(chats)
}

/** Defers the flush: other listeners of `receivedPendingNotifications` may still add to the buffer. */
function goOnlineNextTurn(chats: ChatsState): void {
  chats.initialSync.syncState = SyncState.Online
  setTimeout(release, 0, chats)
}

function release(chats: ChatsState): void {
  chats.initialSync.deliveredChats.clear()
  flush(chats)
}

function flush({ core }: ChatsState): void {
  reportErrors(core, 'delivering events buffered for the initial sync', () => core.ev.flush())
}

/** A non-zero counter lets later connections skip the wait for history. */
function incrementSyncCounter(chats: ChatsState): void {
  const { accountSyncCounter } = chats.core.authState.creds
  emit(chats.core, 'creds.update', { accountSyncCounter: (accountSyncCounter || 0) + 1 })
}
