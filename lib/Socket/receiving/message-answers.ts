import { PLACEHOLDER_MAX_AGE_SECONDS, STATUS_EXPIRY_SECONDS } from '../../Defaults/constants'
import { type WAMessage, WAMessageStubType } from '../../Types/message'
import { toNumber, unixTimestampSeconds } from '../../Utils/common/numbers'
import { pause } from '../../Utils/common/waiting'
import { extractAddressingContext } from '../../Utils/incoming/decode-wa-message'
import type { ReceivedMessage } from '../../Utils/incoming/decrypt-wa-message'
import { isKeyUsed, NACK_REASONS, NO_MESSAGE_FOUND_ERROR_TEXT } from '../../Utils/incoming/stanza-errors'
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
 * Answers a message by what became of it, and tells whether the app is to hear of it:
 *
 * | read, or meant for this device alone | receipt; in a newsletter ack | yes |
 * | read before                          | error 487                    | no  |
 * | it has no content                    | ack, and the phone is asked  | yes, unless old or never to be had |
 * | it can't be decrypted                | retry receipt and error 500  | yes, unless a status that has expired |
 */
export async function answerMessage(
  receiving: ReceivingState,
  node: BinaryNode,
  received: ReceivedMessage,
): Promise<boolean> {
  const { messageStubType, messageStubParameters, category } = received.fullMessage
  const failure = messageStubType === WAMessageStubType.CIPHERTEXT ? messageStubParameters?.[0] : undefined
  if (failure === undefined || category === 'peer') {
    await confirm(receiving, node, received)
    return true
  }
  if (isKeyUsed(failure)) {
    await acknowledge(receiving, node, NACK_REASONS.ParsingError)
    return false
  }
  return failure === NO_MESSAGE_FOUND_ERROR_TEXT
    ? answerPlaceholder(receiving, node, received.fullMessage)
    : askAgain(receiving, node, received.fullMessage)
}

/** Tells the sender that it has arrived. */
async function confirm(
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

  // Only the own phone sends history. A stranger who makes some up learns nothing from the answer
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

/** The service has only the envelope. The own phone may have the content. */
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
  // A copy: the message goes on to the app meanwhile, and its key changes on the way
  const requestId = await requestPlaceholderResend(receiving, { ...key }, data)
  if (!requestId || requestId === 'RESOLVED') return
  receiving.config.logger.debug({ key, requestId }, 'requested placeholder resend for unavailable message')
  const messageStubParameters = [NO_MESSAGE_FOUND_ERROR_TEXT, requestId]
  emit(receiving.inner, 'messages.update', [{ key, update: { messageStubParameters } }])
}

/** Has the sender encrypt it anew. Requests keep their distance, since a lost session can spoil many messages. */
async function askAgain(receiving: ReceivingState, node: BinaryNode, message: WAMessage): Promise<boolean> {
  const { inner, config, retryMutex } = receiving
  const { key } = message
  if (isJidStatusBroadcast(key.remoteJid) && ageOf(message) > STATUS_EXPIRY_SECONDS) {
    config.logger.debug({ key }, 'skipping retry for expired status message')
    await acknowledge(receiving, node)
    return false
  }
  config.logger.debug({ key }, '[handleMessage] Attempting retry request for failed decryption')
  await retryMutex.mutex(async () => {
    // Unanswered, it comes again
    if (!inner.ws.isOpen) return config.logger.debug({ key }, 'Connection closed, skipping retry')
    try {
      await sendRetryRequest(receiving, node, !getBinaryNodeChild(node, 'enc'))
    } catch (error) {
      config.logger.error({ key, error }, 'Failed to send retry')
    }
    // Before the pause: the sender may answer within it, under the same id, and this must not count for the answer
    await acknowledge(receiving, node, NACK_REASONS.UnhandledError)
    await pause(config.retryRequestDelayMs, inner.ended)
  })
  return true
}
