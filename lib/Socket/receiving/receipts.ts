import { type WAMessageKey, WAMessageStatus } from '../../Types/message'
import { getStatusFromReceiptType } from '../../Utils/incoming/stanza-status'
import { getAllBinaryNodeChildren, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import { isJidGroup, isJidStatusBroadcast, jidNormalizedUser } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { emit } from '../emit'
import { isOwnUser } from '../sending/outgoing'
import { acknowledge } from './acks'
import { sendMessagesAgain } from './answer-retries'
import { willSendMessageAgain } from './retry-counts'
import { isOverlongId } from './stanza-limits'
import type { ReceivingState } from './state'

/** Handles a delivery, read or retry receipt, and acks it. */
export async function handleReceipt(receiving: ReceivingState, node: BinaryNode): Promise<void> {
  const { receiptMutex, ended } = receiving.inner
  try {
    await receiptMutex.mutex(() => {
      // Receipts still queued when the socket ends stay unacked, and are redelivered to the next one
      if (ended.aborted) return
      return node.attrs.type === 'retry' ? handleRetryReceipt(receiving, node) : emitStatus(receiving, node)
    })
  } finally {
    await acknowledge(receiving, node)
  }
}

/** Whether the receipt comes from one of our own devices. */
const isOwn = ({ inner }: ReceivingState, { participant, from }: BinaryNode['attrs']) => {
  const { me } = inner.authState.creds
  return !!me && isOwnUser(me, participant || from || '')
}

/** The chat that a receipt refers to. Outside groups, our own devices name it in `recipient`. */
export const chatOfReceipt = (receiving: ReceivingState, { attrs }: BinaryNode): string | undefined =>
  isOwn(receiving, attrs) && !isJidGroup(attrs.from) ? attrs.recipient : attrs.from

/** The key that the receipt's messages share, with an empty id. */
function keyOf(receiving: ReceivingState, node: BinaryNode): WAMessageKey {
  const { recipient, participant, type } = node.attrs
  // `recipient` means someone else's message, except in a "retry" or "sender" receipt from one of our own devices
  const fromMe = !recipient || ((type === 'retry' || type === 'sender') && isOwn(receiving, node.attrs))
  return { remoteJid: chatOfReceipt(receiving, node) || node.attrs.from, id: '', fromMe, participant }
}

/** The first id is the receipt's own attribute; the others are `item`s in its first child. */
function idsOf(node: BinaryNode): string[] {
  const [list] = getAllBinaryNodeChildren(node)
  return [node, ...getBinaryNodeChildren(list, 'item')]
    .map(({ attrs }) => attrs.id ?? '')
    .filter(id => !isOverlongId(id))
}

function emitStatus(receiving: ReceivingState, node: BinaryNode): void {
  const { type, participant, t } = node.attrs
  const status = getStatusFromReceiptType(type)
  if (status === undefined) return

  const key = keyOf(receiving, node)
  const keys = idsOf(node).map(id => ({ ...key, id }))
  const timestamp = Number(t) || 0
  if (!isJidGroup(key.remoteJid) && !isJidStatusBroadcast(key.remoteJid)) {
    const update = { status, messageTimestamp: timestamp }
    emit(
      receiving.inner,
      'messages.update',
      keys.map(key => ({ key, update })),
    )
  } else if (participant) {
    const isDelivery = status === WAMessageStatus.DELIVERY_ACK
    const receipt = {
      userJid: jidNormalizedUser(participant),
      ...(isDelivery ? { receiptTimestamp: timestamp } : { readTimestamp: timestamp }),
    }
    emit(
      receiving.inner,
      'message-receipt.update',
      // Not one object for all: later receipts of the user are merged into each
      keys.map(key => ({ key, receipt: { ...receipt } })),
    )
  }
}

async function handleRetryReceipt(receiving: ReceivingState, node: BinaryNode): Promise<void> {
  const { logger } = receiving.config
  const { attrs } = node
  const ids = idsOf(node)
  const [id] = ids
  const device = attrs.participant || attrs.from
  const key = { ...keyOf(receiving, node), participant: device }
  if (!id || !device || !(await willSendMessageAgain(receiving, id, device))) {
    return logger.info({ attrs, key }, 'will not send message again, as sent too many times')
  }
  if (!key.fromMe) return logger.info({ attrs, key }, 'recv retry for not fromMe message')
  try {
    logger.debug({ attrs, key }, 'recv retry request')
    await sendMessagesAgain(receiving, key, ids, node)
  } catch (error) {
    const trace = error instanceof Error ? error.stack : 'Unknown error'
    logger.error({ key, ids, trace }, 'error in sending message again')
  }
}
