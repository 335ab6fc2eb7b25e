import { DEFAULT_CACHE_TTLS } from '../../Defaults/constants'
import type { SocketConfig } from '../../Types/config'
import type { ConnectionUpdate } from '../../Types/connection'
import { makeMutex } from '../../Utils/common/make-mutex'
import { makeTimedCache } from '../../Utils/common/timed-cache'
import { withAppState } from '../../Utils/keys/app-state-transaction'
import type { BinaryNode } from '../../WABinary/types'
import { makeSocket } from '../core'
import { extendLayer } from '../layer'
import { membersOf } from '../members'
import { appPatch } from './app-patch'
import { fetchBlocklist, updateBlockStatus } from './blocklist'
import { createCallLink } from './call-link'
import { chatModifications } from './chat-modify'
import { cleanDirtyBits, onDirty } from './dirty-bits'
import {
  awaitInitialSync,
  newInitialSync,
  noteDeliveredChats,
  resumeBlockedCollections,
  stopInitialSync,
} from './initial-sync'
import { keepLIDMappings } from './lid-mappings'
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
  const ask = membersOf(core)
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
    presenceSubscribe: ask(presenceSubscribe),

    fetchPrivacySettings: own(fetchPrivacySettings),
    updateMessagesPrivacy: ask(updateMessagesPrivacy),
    updateCallPrivacy: ask(updateCallPrivacy),
    updateLastSeenPrivacy: ask(updateLastSeenPrivacy),
    updateOnlinePrivacy: ask(updateOnlinePrivacy),
    updateProfilePicturePrivacy: ask(updateProfilePicturePrivacy),
    updateStatusPrivacy: ask(updateStatusPrivacy),
    updateReadReceiptsPrivacy: ask(updateReadReceiptsPrivacy),
    updateGroupsAddPrivacy: ask(updateGroupsAddPrivacy),
    updateDefaultDisappearingMode: ask(updateDefaultDisappearingMode),

    fetchBlocklist: ask(fetchBlocklist),
    updateBlockStatus: ask(updateBlockStatus),

    profilePictureUrl: own(profilePictureUrl),
    updateProfilePicture: ask(updateProfilePicture),
    removeProfilePicture: ask(removeProfilePicture),
    updateProfileStatus: ask(updateProfileStatus),

    fetchStatus: ask(fetchStatus),
    fetchDisappearingDuration: ask(fetchDisappearingDuration),
    getBusinessProfile: ask(getBusinessProfile),
    getBotListV2: ask(getBotListV2),
    createCallLink: ask(createCallLink),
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
  core.ev.on('messaging-history.set', history => noteDeliveredChats(chats, history))
  core.registerSocketEndHandler(async () => {
    stopInitialSync(chats)
    chats.blockedCollections.clear()
    chats.privacySettings = undefined
    if (!config.placeholderResendCache) chats.placeholderResendCache.flushAll()
    // Wait for a patch or resync that is being committed: its version is stored, so its changes must still be emitted
    await chats.appStatePatchMutex.mutex(() => withAppState(core.authState.keys, async () => {}))
  })
  // After that handler: those changes may bring mappings
  keepLIDMappings(chats)
}

function onConnectionUpdate(chats: ChatsState, update: Partial<ConnectionUpdate>): void {
  const { core, config } = chats
  if (update.connection === 'open') {
    if (config.fireInitQueries) {
      executeInitQueries(chats).catch(error => core.onUnexpectedError(error, 'init queries'))
    }
    announceSelf(chats)
  }
  if (update.receivedPendingNotifications) awaitInitialSync(chats)
}

/** Tells whether we are online. After a pairing by QR code that has to wait for the account's name. */
function announceSelf(chats: ChatsState): void {
  const { core, config } = chats
  const announce = () => {
    if (!core.authState.creds.me?.name) return
    core.ev.off('creds.update', announce)
    if (core.ended.aborted) return
    sendPresenceUpdate(chats, config.markOnlineOnConnect ? 'available' : 'unavailable').catch(error =>
      core.onUnexpectedError(error, 'presence update requests'),
    )
  }
  core.ev.on('creds.update', announce)
  announce()
}

/** Prefetches server props, blocklist and privacy settings. */
async function executeInitQueries(chats: ChatsState): Promise<void> {
  await Promise.all([fetchProps(chats), fetchBlocklist(chats.core), fetchPrivacySettings(chats)])
}
