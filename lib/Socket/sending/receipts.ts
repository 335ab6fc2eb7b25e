import type { WAMessageKey } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { unixTimestampSeconds } from '../../Utils/common/numbers'
import { aggregateMessageKeysNotFromMe } from '../../Utils/records/message-records'
import { isLidUser, isPnUser } from '../../WABinary/jid-utils'
import type { SendingState } from './state'

/**
 * A receipt without a type is a delivery receipt. "read-self" tells only our own devices that a message was read, and
 * "sender" confirms a message that another of our devices sent.
 */
export type MessageReceiptType = 'read' | 'read-self' | 'sender' | 'peer_msg' | 'inactive' | 'hist_sync'

/** One receipt for messages of one sender in one chat. */
export async function sendReceipt(
  { inner, config }: SendingState,
  jid: string,
  participant: string | undefined,
  messageIds: string[] | undefined,
  type?: MessageReceiptType,
): Promise<void> {
  const [id, ...others] = messageIds ?? []
  if (!id) throw new StatusError('missing ids in receipt')

  const isRead = type === 'read' || type === 'read-self'
  const isOwnToPerson = type === 'sender' && (isPnUser(jid) || isLidUser(jid))
  const attrs = {
    id,
    t: isRead ? unixTimestampSeconds().toString() : undefined,
    ...(isOwnToPerson ? { recipient: jid, to: participant } : { to: jid, participant }),
    type,
  }
  config.logger.debug({ attrs, messageIds }, 'sending receipt for messages')
  const items = others.map(other => ({ tag: 'item', attrs: { id: other } }))
  const content = items.length ? [{ tag: 'list', attrs: {}, content: items }] : undefined
  await inner.sendNode({ tag: 'receipt', attrs, content })
}

/** Sends one receipt per chat and sender, skipping our own messages. */
export async function sendReceipts(
  sending: SendingState,
  keys: WAMessageKey[],
  type?: MessageReceiptType,
): Promise<void> {
  for (const { jid, participant, messageIds } of aggregateMessageKeysNotFromMe(keys)) {
    await sendReceipt(sending, jid, participant, messageIds, type)
  }
}

/** Sends read receipts, or "read-self" ones if our privacy settings turn read receipts off. */
export async function readMessages(sending: SendingState, keys: WAMessageKey[]): Promise<void> {
  const { readreceipts } = await sending.inner.fetchPrivacySettings()
  await sendReceipts(sending, keys, readreceipts === 'all' ? 'read' : 'read-self')
}
