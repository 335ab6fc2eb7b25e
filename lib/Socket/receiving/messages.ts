import type { MessageContent, WAMessage, WAMessageKey } from '../../Types/message'
import { decryptMessageNode, type ReceivedMessage } from '../../Utils/incoming/decrypt-wa-message'
import { NACK_REASONS } from '../../Utils/incoming/stanza-errors'
import { storeKeysAhead } from '../../Utils/processing/app-state-keys'
import { cleanMessage } from '../../Utils/records/message-keys'
import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import { areJidsSameUser, isLidUser, isPnUser, jidNormalizedUser } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { acknowledge } from './acks'
import { answerMessage } from './message-answers'
import { withRepeatedPreKey } from './offered-pre-keys'
import { outlineOf } from './stanza-outline'
import type { ReceivingState } from './state'
import { deliverWhenStorable } from './unstored-messages'

/**
 * Decrypts a message stanza, answers it once and upserts it. A decrypted message is upserted even if its receipt can't
 * be sent: on redelivery its message key is already used.
 */
export async function handleMessage(receiving: ReceivingState, node: BinaryNode): Promise<void> {
  const { inner, config } = receiving
  if (getBinaryNodeChild(node, 'enc')?.attrs.type === 'msmsg') {
    config.logger.debug({ key: node.attrs.id }, 'ignored msmsg')
    return acknowledge(receiving, node, NACK_REASONS.MissingMessageSecret)
  }

  const { creds, keys } = inner.authState
  const storeAhead = (content: MessageContent) => storeKeysAhead(content, keys)
  let received: ReceivedMessage
  try {
    const { id = '', lid = '' } = creds.me ?? {}
    received = decryptMessageNode(node, id, lid, inner.signalRepository, config.logger, storeAhead)
  } catch (error) {
    reportFailure(receiving, node, error)
    return acknowledge(receiving, node, NACK_REASONS.UnhandledError)
  }
  // Nothing is awaited before the mutex: messages are decrypted in the order of their arrival
  await deliverWhenStorable(receiving, node, () => deliver(receiving, node, received))
}

/** Rejects if the key store fails before the message's key is used up. */
async function deliver(receiving: ReceivingState, node: BinaryNode, received: ReceivedMessage): Promise<void> {
  const { inner } = receiving
  const { fullMessage } = received
  // Messages still queued when the socket ends stay unacked, and are redelivered to the next one
  if (inner.ended.aborted) return

  // Before decrypting: the session may be stored under the sender's other JID
  await migrateSenderToLID(receiving, fullMessage.key)
  await withRepeatedPreKey(receiving, node, received.decrypt)
  cacheOwnMessage(receiving, fullMessage)
  if (!(await answerMessage(receiving, node, received))) return
  try {
    const { id = '', lid } = inner.authState.creds.me ?? {}
    cleanMessage(fullMessage, id, lid)
    await inner.upsertMessage(fullMessage, node.attrs.offline ? 'append' : 'notify')
    // The content has arrived, so cancel any pending placeholder resend request
    if (fullMessage.message) await inner.placeholderResendCache.del(node.attrs.id!)
  } catch (error) {
    reportFailure(receiving, node, error)
  }
}

/**
 * Caches what our other devices sent, as retry receipts for it may reach this one. Others' messages are never resent.
 */
function cacheOwnMessage({ inner }: ReceivingState, { key, message }: WAMessage): void {
  if (key.fromMe && key.remoteJid && key.id && message) {
    inner.messageRetryManager?.addRecentMessage(jidNormalizedUser(key.remoteJid), key.id, message)
  }
}

/** Stores the PN-LID mapping if the stanza names both, and migrates the sender's sessions to the LID. */
async function migrateSenderToLID({ inner, config }: ReceivingState, key: WAMessageKey): Promise<void> {
  const { lidMapping, migrateSession } = inner.signalRepository
  const addresses = [key.participant || key.remoteJid, key.participantAlt || key.remoteJidAlt]
  const lid = addresses.find(isLidUser)
  const pn = addresses.find(isPnUser)
  if (!lid || !pn) return
  try {
    const known = await lidMapping.getPNForLID(lid)
    if (known && areJidsSameUser(known, pn) && (await lidMapping.knownLIDForPN(pn))) return
    await lidMapping.storeLIDPNMappings([{ lid, pn }])
    await migrateSession(pn, lid)
  } catch (error) {
    config.logger.warn({ lid, pn, error }, 'Failed to store LID mapping')
  }
}

function reportFailure({ config }: ReceivingState, node: BinaryNode, error: unknown): void {
  config.logger.error({ error, node: outlineOf(node) }, 'error in handling message')
}
