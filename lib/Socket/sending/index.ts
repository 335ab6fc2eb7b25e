import { DEFAULT_CACHE_TTLS } from '../../Defaults/constants'
import type { SocketConfig } from '../../Types/config'
import { makeMutex } from '../../Utils/common/make-mutex'
import { makeTimedCache } from '../../Utils/common/timed-cache'
import { abortOnEnd } from '../../Utils/media/http-download'
import { makeMediaConnection } from '../../Utils/media/media-connection'
import { getWAUploadToServer } from '../../Utils/media/media-upload'
import { MessageRetryManager } from '../../Utils/outgoing/message-retry-manager'
import { extendLayer, membersOf } from '../layer'
import { makeNewsletterSocket } from '../newsletters'
import { queryAnswered } from '../query-answered'
import { sendPeerDataOperationMessage, updateMemberLabel } from './control-messages'
import { getUSyncDevices } from './devices'
import { issuePrivacyTokens } from './issue-tokens'
import { updateMediaMessage } from './media-messages'
import { createParticipantNodes } from './participants'
import { readMessages, sendReceipt, sendReceipts } from './receipts'
import { relayMessage } from './relay'
import { sendMessage } from './send-message'
import { assertSessions } from './sessions'
import type { SendingState } from './state'

export type MessagesSocket = ReturnType<typeof makeMessagesSocket>

/** Outgoing messages and receipts. */
export function makeMessagesSocket(given: SocketConfig) {
  const inner = makeNewsletterSocket(given)
  const config = { ...given, options: abortOnEnd(given.options, inner.ended) }
  const { logger, enableRecentMessageCache, maxMsgRetryCount } = config
  const { refreshMediaConn, forgetMediaConn, getMediaHost } = makeMediaConnection({
    query: request => queryAnswered(inner, request),
    logger,
  })
  const sending: SendingState = {
    inner,
    config,
    userDevicesCache: config.userDevicesCache ?? makeTimedCache({ seconds: DEFAULT_CACHE_TTLS.USER_DEVICES }),
    devicesMutex: makeMutex(),
    messageRetryManager: enableRecentMessageCache ? new MessageRetryManager(logger, maxMsgRetryCount) : null,
    issuing: new Set(),
    getMediaHost,
    waUploadToServer: getWAUploadToServer(config, refreshMediaConn),
  }
  const { userDevicesCache, devicesMutex, messageRetryManager, waUploadToServer } = sending
  inner.registerSocketEndHandler(() => {
    if (!config.userDevicesCache) userDevicesCache.flushAll()
    forgetMediaConn()
    messageRetryManager?.clear()
  })

  const own = membersOf(sending)
  return extendLayer(inner, {
    userDevicesCache,
    devicesMutex,
    messageRetryManager,

    /** Builds, encrypts and sends a message. Resolves when it is written, before the service's ack. */
    sendMessage: own(sendMessage),
    relayMessage: own(relayMessage),
    createParticipantNodes: own(createParticipantNodes),
    getUSyncDevices: own(getUSyncDevices),
    assertSessions: own(assertSessions),
    issuePrivacyTokens: own(issuePrivacyTokens),

    sendReceipt: own(sendReceipt),
    sendReceipts: own(sendReceipts),
    readMessages: own(readMessages),
    sendPeerDataOperationMessage: own(sendPeerDataOperationMessage),
    updateMemberLabel: own(updateMemberLabel),

    refreshMediaConn,
    getMediaHost,
    waUploadToServer,
    updateMediaMessage: own(updateMediaMessage),
  })
}
