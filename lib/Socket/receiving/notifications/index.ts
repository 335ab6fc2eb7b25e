import type { WAMessage } from '../../../Types/message'
import { extractAddressingContext } from '../../../Utils/incoming/decode-wa-message'
import { isSameUser } from '../../../WABinary/jid-utils'
import type { BinaryNode } from '../../../WABinary/types'
import { acknowledge } from '../acks'
import type { ReceivingState } from '../state'
import { onAccountSync, onMediaRetry, onPicture, onServerSync } from './account'
import { handleDevicesNotification } from './devices'
import { onPairingCode } from './finish-code-pairing'
import { handleGroupNotification } from './groups'
import { handleEncryptNotification } from './keys'
import { handleMexNotification } from './mex'
import { handleNewsletterNotification } from './newsletters'
import { handlePrivacyTokenNotification } from './received-tokens'
import type { NotificationHandler, Stub } from './stub'

const HANDLERS = new Map<string | undefined, NotificationHandler>([
  ['account_sync', onAccountSync],
  ['devices', handleDevicesNotification],
  ['encrypt', handleEncryptNotification],
  ['link_code_companion_reg', onPairingCode],
  ['mediaretry', onMediaRetry],
  ['mex', handleMexNotification],
  ['newsletter', handleNewsletterNotification],
  ['picture', onPicture],
  ['privacy_token', handlePrivacyTokenNotification],
  ['w:gp2', handleGroupNotification],
])

/** Handles notifications one at a time, upserts the stub message of those that have one, and acks. */
export async function handleNotification(receiving: ReceivingState, node: BinaryNode): Promise<void> {
  const { inner } = receiving
  if (node.attrs.type === 'server_sync') return resyncInBackground(receiving, node)
  try {
    await inner.notificationMutex.mutex(async () => {
      // Notifications still queued when the socket ends stay unacked, and are redelivered to the next one
      if (inner.ended.aborted) return
      const stub = await processNotification(receiving, node)
      if (stub) await inner.upsertMessage(stubMessage(node, stub, inner.authState.creds.me?.id), 'append')
    })
  } finally {
    await acknowledge(receiving, node)
  }
}

/**
 * A resync has its own lock and can take minutes. Awaiting it would block the offline queue, and with it the retry
 * receipts of guests who can't read their invitation. The ack still follows the resync.
 */
function resyncInBackground(receiving: ReceivingState, node: BinaryNode): void {
  void onServerSync(receiving, node)
    .catch(error => receiving.inner.onUnexpectedError(error, 'handling notification'))
    .then(() => acknowledge(receiving, node))
}

async function processNotification(receiving: ReceivingState, node: BinaryNode): Promise<Stub | undefined> {
  return HANDLERS.get(node.attrs.type)?.(receiving, node)
}

function stubMessage(node: BinaryNode, { key, ...stub }: Stub, meId: string | undefined): WAMessage {
  const { id, from, participant, participant_username: participantUsername, t } = node.attrs
  const { senderAlt: participantAlt, addressingMode } = extractAddressingContext(node)
  const fromMe = isSameUser(participant || from, meId)
  return {
    key: { remoteJid: from, fromMe, id, participant, participantAlt, participantUsername, addressingMode, ...key },
    messageTimestamp: Number(t) || 0,
    ...stub,
    participant: stub.participant ?? participant,
  }
}
