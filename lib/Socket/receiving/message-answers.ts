import { PLACEHOLDER_MAX_AGE_SECONDS, STATUS_EXPIRY_SECONDS } from '../../Defaults/constants'
import { type WAMessage, WAMessageStubType } from '../../Types/message'
import { toNumber, unixTimestampSeconds } from '../../Utils/common/numbers'
import { pause } from '../../Utils/common/waiting'
import { extractAddressingContext } from '../../Utils/incoming/decode-wa-message'
import type { ReceivedMessage } from '../../Utils/incoming/decrypt-wa-message'
import { isKeyUsed, NACK_REASONS, NO_MESSAGE_FOUND_ERROR_TEXT } from '../../Utils/incoming/stanza-errors'
import { isStoreError } from '../../Utils/keys/key-store'
import { getHistoryMsg } from '../../Utils/processing/history'
import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import { isJidNewsletter, isJidStatusBroadcast, isLidUser, jidNormalizedUser } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { emit } from '../emit'
import type { MessageReceiptType } from '../sending/receipts'
import { acknowledge } from './acks'
import { requestPlaceholderResend } from './phone-requests'
import { sendRetryRequest } from './retry-requests'
import type { ReceivingState } from './state'

/**
 * Sends the receipt, ack or nack for a message's outcome, and returns whether to upsert it:
 *
 * | decrypted, or a peer message | receipt; ack in a newsletter    | yes                                     |
 * | duplicate (key already used) | nack 487                        | no                                      |
 * | no content                   | ack, placeholder resend request | yes, unless too old or never obtainable |
 * | decryption failed            | retry receipt, nack 500         | yes, unless an expired status           |
 */
export async function answerMessage(
  receiving: ReceivingState,
  node: BinaryNode,
  received: ReceivedMessage,
): Promise<boolean> {
  const { messageStubType, messageStubParameters, category } = received.fullMessage
  const failure = messageStubType === WAMessageStubType.CIPHERTEXT ? messageStubParameters?.[0] : undefined
  if (failure === undefined || category === 'peer') {
    await confirmDelivery(receiving, node, received)
    return true
  }
  if (isKeyUsed(failure)) {
    await acknowledge(receiving, node, NACK_REASONS.ParsingError)
    return false
  }
  return failure === NO_MESSAGE_FOUND_ERROR_TEXT
    ? answerPlaceholder(receiving, node, received.fullMessage)
    : answerUndecryptable(receiving, node, received.fullMessage)
}

/** Sends the delivery receipt, or an ack for a newsletter message. */
async function confirmDelivery(
  receiving: ReceivingState,
  node: BinaryNode,
  { fullMessage: { key, category, message }, author }: ReceivedMessage,
): Promise<void> {
  const { inner, config, sendActiveReceipts } = receiving
  const chat = key.remoteJid!
  inner.messageRetryManager?.cancelPendingPhoneRequest(key.id!)
  if (isJidNewsletter(chat)) {
    await acknowledge(receiving, node)
    return config.logger.debug({ key }, 'processed newsletter message without receipts')
  }

  const participant = key.participant ?? undefined
  const isByLid = [chat, key.remoteJidAlt, extractAddressingContext(node).senderAlt].some(isLidUser)
  if (category === 'peer') await sendReceipt(receiving, key.id!, chat, participant, 'peer_msg')
  else if (key.fromMe) await sendReceipt(receiving, key.id!, chat, isByLid ? author : participant, 'sender')
  else await sendReceipt(receiving, key.id!, chat, participant, sendActiveReceipts ? undefined : 'inactive')

  // Only our own phone sends history: a forged notification gets no "hist_sync" receipt
  if (key.fromMe && getHistoryMsg(message)) {
    await sendReceipt(receiving, key.id!, jidNormalizedUser(chat), undefined, 'hist_sync')
  }
}

async function sendReceipt(
  { inner, config }: ReceivingState,
  id: string,
  chat: string,
  participant: string | undefined,
  type: MessageReceiptType | undefined,
): Promise<void> {
  try {
    await inner.sendReceipt(chat, participant, [id], type)
  } catch (error) {
    config.logger.warn({ id, chat, type, error }, 'failed to send a receipt')
  }
}

const ageOf = ({ messageTimestamp }: WAMessage) => unixTimestampSeconds() - toNumber(messageTimestamp)

const NEVER_AVAILABLE: ReadonlySet<string | undefined> = new Set([
  'bot_unavailable_fanout',
  'hosted_unavailable_fanout',
  'view_once_unavailable_fanout',
])

/** The stanza has no content: acks it and requests a placeholder resend from our phone. */
async function answerPlaceholder(receiving: ReceivingState, node: BinaryNode, message: WAMessage): Promise<boolean> {
  const { logger } = receiving.config
  await acknowledge(receiving, node)
  const unavailableType = getBinaryNodeChild(node, 'unavailable')?.attrs.type
  if (NEVER_AVAILABLE.has(unavailableType)) {
    logger.debug({ key: message.key, unavailableType }, 'skipping placeholder resend for excluded unavailable type')
    return false
  }
  if (ageOf(message) > PLACEHOLDER_MAX_AGE_SECONDS) {
    logger.debug({ key: message.key }, 'skipping placeholder resend for old message')
    return false
  }
  askPhone(receiving, message).catch(error =>
    logger.warn({ key: message.key, error }, 'failed to request placeholder resend for unavailable message'),
  )
  return true
}

async function askPhone(receiving: ReceivingState, message: WAMessage): Promise<void> {
  const { key, messageTimestamp, pushName, participant, verifiedBizName } = message
  const data = { key, messageTimestamp, pushName, participant, verifiedBizName }
  // A copy: the message is upserted meanwhile, which mutates its key
  const requestId = await requestPlaceholderResend(receiving, { ...key }, data)
  if (!requestId || requestId === 'RESOLVED') return
  receiving.config.logger.debug({ key, requestId }, 'requested placeholder resend for unavailable message')
  const messageStubParameters = [NO_MESSAGE_FOUND_ERROR_TEXT, requestId]
  emit(receiving.inner, 'messages.update', [{ key, update: { messageStubParameters } }])
}

/** Sends a retry receipt and a nack. Retries are spaced out, since one lost session can fail many messages. */
async function answerUndecryptable(receiving: ReceivingState, node: BinaryNode, message: WAMessage): Promise<boolean> {
  const { inner, config, retryMutex } = receiving
  const { key } = message
  if (isJidStatusBroadcast(key.remoteJid) && ageOf(message) > STATUS_EXPIRY_SECONDS) {
    config.logger.debug({ key }, 'skipping retry for expired status message')
    await acknowledge(receiving, node)
    return false
  }
  config.logger.debug({ key }, '[handleMessage] Attempting retry request for failed decryption')
  await retryMutex.mutex(async () => {
    // Left unacked, it is redelivered
    if (!inner.ws.isOpen) return config.logger.debug({ key }, 'Connection closed, skipping retry')
    try {
      await sendRetryRequest(receiving, node, !getBinaryNodeChild(node, 'enc'))
    } catch (error) {
      config.logger.error({ key, error }, 'Failed to send retry')
      // No retry receipt went out, so only the service can deliver it again
      if (isStoreError(error)) return
    }
    // Before the pause: the resend may arrive during it under the same id, and a later nack would apply to that
    await acknowledge(receiving, node, NACK_REASONS.UnhandledError)
    receiving.isPausedForRetry = true
    await pause(config.retryRequestDelayMs, inner.ended)
    receiving.isPausedForRetry = false
  })
  return true
}
