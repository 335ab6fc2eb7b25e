import type { SocketConfig } from '../../Types/config'
import { bindWaitForConnectionUpdate } from '../../Utils/common/connection-events'
import { BinaryInfo } from '../../WAM'
import { membersOf } from '../layer'
import type { EndHandler } from './connection'
import { end, logout, waitForSocketOpen } from './lifecycle'
import { openConnection } from './open-connection'
import {
  digestKeyBundle,
  getAvailablePreKeysOnServer,
  rotateSignedPreKey,
  uploadPreKeys,
  uploadPreKeysToServerIfRequired,
  verifyCurrentPreKeyExists,
} from './pre-keys'
import {
  executeUSyncQuery,
  fetchAccountReachoutTimelock,
  fetchNewChatMessageCap,
  onWhatsApp,
  sendWAMBuffer,
} from './queries'
import { requestPairingCode } from './request-pairing-code'
import { generateMessageTag, query, sendNode, sendRawMessage, waitForMessage } from './requests'
import { sendUnifiedSession, updateServerTimeOffset } from './session-open'

export type CoreSocket = ReturnType<typeof makeSocket>

/** The innermost layer: one connection to the service, from its first byte to its end. */
export function makeSocket(config: SocketConfig) {
  const connection = openConnection(config)
  const { logger, ws, ev, creds, keys, signalRepository, ending, endHandlers, onUnexpectedError } = connection
  const own = membersOf(connection)

  return {
    type: 'md' as const,
    logger,
    ws,
    ev,
    authState: { creds, keys },
    signalRepository,
    get user() {
      return creds.me
    },

    generateMessageTag: own(generateMessageTag),
    sendRawMessage: own(sendRawMessage),
    sendNode: own(sendNode),
    /** The next stanza with this id, such as the ack of a message; `undefined` after the timeout, 60 s by default. */
    waitForMessage: own(waitForMessage),
    query: own(query),
    onUnexpectedError,

    /** Aborted when the socket ends: timers, retries and queued work of every layer stop with it. */
    ended: ending.signal,
    /** Closes the connection and stops all that belongs to this socket. The device stays linked. */
    end: own(end),
    registerSocketEndHandler(handler: EndHandler): void {
      endHandlers.push(handler)
    },
    waitForSocketOpen: own(waitForSocketOpen),
    waitForConnectionUpdate: bindWaitForConnectionUpdate(ev),

    /** Starts pairing by code. Returns the eight characters to type on the phone with this number. */
    requestPairingCode: own(requestPairingCode),
    /** Unlinks this device and ends the socket. Deleting the credentials is left to the caller. */
    logout: own(logout),

    getAvailablePreKeysOnServer: own(getAvailablePreKeysOnServer),
    verifyCurrentPreKeyExists: own(verifyCurrentPreKeyExists),
    uploadPreKeys: own(uploadPreKeys),
    uploadPreKeysToServerIfRequired: own(uploadPreKeysToServerIfRequired),
    digestKeyBundle: own(digestKeyBundle),
    rotateSignedPreKey: own(rotateSignedPreKey),

    updateServerTimeOffset: own(updateServerTimeOffset),
    sendUnifiedSession: own(sendUnifiedSession),

    executeUSyncQuery: own(executeUSyncQuery),
    /** Which of these phone numbers have an account: the others are left out. `undefined` if no answer comes. */
    onWhatsApp: own(onWhatsApp),
    fetchAccountReachoutTimelock: own(fetchAccountReachoutTimelock),
    fetchNewChatMessageCap: own(fetchNewChatMessageCap),
    wamBuffer: new BinaryInfo(),
    sendWAMBuffer: own(sendWAMBuffer),
  }
}
