import { DEFAULT_CACHE_TTLS } from '../../Defaults/constants'
import type { SocketConfig } from '../../Types/config'
import type { ConnectionUpdate } from '../../Types/connection'
import { makeMutex } from '../../Utils/common/make-mutex'
import { makeTimedCache } from '../../Utils/common/timed-cache'
import { withAppState } from '../../Utils/keys/app-state-transaction'
import type { BinaryNode } from '../../WABinary/types'
import { makeSocket } from '../core'
import { extendLayer, membersOf } from '../layer'
import { appPatch } from './app-patch'
import { fetchBlocklist, updateBlockStatus } from './blocklist'
import { createCallLink } from './call-link'
import { chatModifications } from './chat-modify'
import { cleanDirtyBits, onDirty } from './dirty-bits'
import {
  awaitInitialSync,
  newInitialSync,
  recordDeliveredChats,
  resumeBlockedCollections,
  stopInitialSync,
} from './initial-sync'
import { persistLIDMappings } from './lid-mappings'
import { fetchDisappearingDuration, fetchStatus, getBotListV2, getBusinessProfile } from './lookups'
import { handlePresenceUpdate, presenceSubscribe, sendPresenceUpdate } from './presence'
import {
  fetchPrivacySettings,
  updateCallPrivacy,
  updateDefaultDisappearingMode,
  updateGroupsAddPrivacy,
  updateLastSeenPrivacy,
  updateMessagesPrivacy,
  updateOnlinePrivacy,
  updateProfilePicturePrivacy,
  updateReadReceiptsPrivacy,
  updateStatusPrivacy,
} from './privacy'
import { profilePictureUrl, removeProfilePicture, updateProfilePicture, updateProfileStatus } from './profile'
import { resyncAppState } from './resync'
import { defaultServerProps, fetchProps } from './server-props'
import type { ChatsState, ProcessMessage } from './state'
import { upsertMessage } from './upsert-message'

export type ChatsSocket = ReturnType<typeof makeChatsSocket>

/** Chats, contacts, presence, privacy and app-state sync. */
export function makeChatsSocket(config: SocketConfig) {
  const core = makeSocket(config)
  const { placeholderResendCache = makeTimedCache({ seconds: DEFAULT_CACHE_TTLS.MSG_RETRY }) } = config
  const chats: ChatsState = {
    core,
    config,
    serverProps: defaultServerProps(),
    placeholderResendCache,
    initialSync: newInitialSync(),
    blockedCollections: new Set(),
    appStatePatchMutex: makeMutex(),
    privacySettings: undefined,
    resyncAppState: core.ev.createBufferedFunction((...args) => resyncAppState(chats, ...args)),
    processMessage: async () => {},
  }
  listen(chats)

  const own = membersOf(chats)
  const ofCore = membersOf(core)
  return extendLayer(core, {
    serverProps: chats.serverProps,
    placeholderResendCache,
    /** One mutex each for messages, receipts, notifications and outgoing app-state patches. */
    messageMutex: makeMutex(),
    receiptMutex: makeMutex(),
    notificationMutex: makeMutex(),
    appStatePatchMutex: chats.appStatePatchMutex,

    upsertMessage: core.ev.createBufferedFunction(own(upsertMessage)),
    /** Sets the processor for upserted messages. Until then `upsertMessage` emits them without processing them. */
    processMessagesWith(processMessage: ProcessMessage): void {
      chats.processMessage = processMessage
    },

    resyncAppState: chats.resyncAppState,
    appPatch: own(appPatch),
    ...chatModifications(chats),

    sendPresenceUpdate: own(sendPresenceUpdate),
    presenceSubscribe: ofCore(presenceSubscribe),

    fetchPrivacySettings: own(fetchPrivacySettings),
    updateMessagesPrivacy: ofCore(updateMessagesPrivacy),
    updateCallPrivacy: ofCore(updateCallPrivacy),
    updateLastSeenPrivacy: ofCore(updateLastSeenPrivacy),
    updateOnlinePrivacy: ofCore(updateOnlinePrivacy),
    updateProfilePicturePrivacy: ofCore(updateProfilePicturePrivacy),
    updateStatusPrivacy: ofCore(updateStatusPrivacy),
    updateReadReceiptsPrivacy: ofCore(updateReadReceiptsPrivacy),
    updateGroupsAddPrivacy: ofCore(updateGroupsAddPrivacy),
    updateDefaultDisappearingMode: ofCore(updateDefaultDisappearingMode),

    fetchBlocklist: ofCore(fetchBlocklist),
    updateBlockStatus: ofCore(updateBlockStatus),

    profilePictureUrl: own(profilePictureUrl),
    updateProfilePicture: ofCore(updateProfilePicture),
    removeProfilePicture: ofCore(removeProfilePicture),
    updateProfileStatus: ofCore(updateProfileStatus),

    fetchStatus: ofCore(fetchStatus),
    fetchDisappearingDuration: ofCore(fetchDisappearingDuration),
    getBusinessProfile: ofCore(getBusinessProfile),
    getBotListV2: ofCore(getBotListV2),
    createCallLink: ofCore(createCallLink),
    cleanDirtyBits: own(cleanDirtyBits),
  })
}

/** Registers this layer's stanza and event listeners, and its end handler. */
function listen(chats: ChatsState): void {
  const { core, config } = chats
  core.ws.on('CB:presence', (node: BinaryNode) => handlePresenceUpdate(chats, node))
  core.ws.on('CB:chatstate', (node: BinaryNode) => handlePresenceUpdate(chats, node))
  core.ws.on('CB:ib,,dirty', (node: BinaryNode) => onDirty(chats, node))

  core.ev.on('connection.update', update => onConnectionUpdate(chats, update))
  core.ev.on('creds.update', update => resumeBlockedCollections(chats, update))
  core.ev.on('messaging-history.set', history => recordDeliveredChats(chats, history))
  core.registerSocketEndHandler(async () => {
    stopInitialSync(chats)
    chats.blockedCollections.clear()
    chats.privacySettings = undefined
    if (!config.placeholderResendCache) chats.placeholderResendCache.flushAll()
    // Wait for a patch or resync that is being committed: its version is stored, so its changes must still be emitted
    await chats.appStatePatchMutex.mutex(() => withAppState(core.authState.keys, async () => {}))
  })
  // Its end handler must run after the one above, whose changes may bring mappings
  persistLIDMappings(chats)
}

function onConnectionUpdate(chats: ChatsState, update: Partial<ConnectionUpdate>): void {
  const { core, config } = chats
  if (update.connection === 'open') {
    if (config.fireInitQueries) {
      executeInitQueries(chats).catch(error => core.onUnexpectedError(error, 'init queries'))
    }
    sendInitialPresence(chats)
  }
  if (update.receivedPendingNotifications) awaitInitialSync(chats)
}

/** Sends our first presence. After a pairing by QR code it has to wait for the account's name. */
function sendInitialPresence(chats: ChatsState): void {
  const { core, config } = chats
  const sendOnceNamed = () => {
    if (!core.authState.creds.me?.name) return
    core.ev.off('creds.update', sendOnceNamed)
    if (core.ended.aborted) return
    sendPresenceUpdate(chats, config.markOnlineOnConnect ? 'available' : 'unavailable').catch(error =>
      core.onUnexpectedError(error, 'presence update requests'),
    )
  }
  core.ev.on('creds.update', sendOnceNamed)
  sendOnceNamed()
}

/** Prefetches server props, blocklist and privacy settings. */
async function executeInitQueries(chats: ChatsState): Promise<void> {
  await Promise.all([fetchProps(chats), fetchBlocklist(chats.core), fetchPrivacySettings(chats)])
}
