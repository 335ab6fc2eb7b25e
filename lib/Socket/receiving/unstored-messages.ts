import { pause } from '../../Utils/common/waiting'
import { isStoreError } from '../../Utils/keys/key-store'
import type { BinaryNode } from '../../WABinary/types'
import { addressesOfSender } from './stanza-limits'
import type { ReceivingState, UnstoredMessage } from './state'

/** Whether messages of this sender wait until they can be stored. */
export const hasUnstored = ({ unstoredSenders }: ReceivingState, sender: string[]): boolean =>
  sender.some(address => unstoredSenders.has(address))

/**
 * Delivers a message in its turn. If the key store fails, as on a full storage, the message waits until that works. Its
 * sender's next ones wait behind it, as they could replace or discard the keys that it needs; others' don't. A message
 * that waits is not answered: if the socket ends first, the service delivers it again at the next login.
 */
export function deliverWhenStorable(receiving: ReceivingState, node: BinaryNode, deliver: () => Promise<void>) {
  const { inner, config, queueQuota, unstoredMessages } = receiving
  /** Returns `false` if the key store fails, so that the message has to wait. */
  const attempt = async () => {
    try {
      await deliver()
    } catch (error) {
      if (isStoreError(error)) return false
      inner.onUnexpectedError(error, 'processing message')
    }
    return true
  }
  return inner.messageMutex.mutex(async () => {
    const sender = addressesOfSender(node)
    if (!hasUnstored(receiving, sender) && (await attempt())) return
    config.logger.warn({ id: node.attrs.id }, 'a message stays unanswered, as the key store fails')
    unstoredMessages.push({ sender, attempt, release: queueQuota.retain(node) })
    for (const address of sender) receiving.unstoredSenders.add(address)
    if (unstoredMessages.length === 1) void retry(receiving)
  })
}

async function retry(receiving: ReceivingState): Promise<void> {
  const { inner, config, unstoredMessages: waiting } = receiving
  const { delayBetweenTriesMs = 3000 } = config.transactionOpts
  while (waiting.length && (await pause(delayBetweenTriesMs, inner.ended))) {
    // One failure ends the round, as the others would fail too
    while (waiting[0] && (await inner.messageMutex.mutex(waiting[0].attempt))) {
      waiting[0].release()
      waiting.shift()
    }
    receiving.unstoredSenders = new Set(waiting.flatMap(({ sender }) => sender))
    // The next one begins with another sender, since it may be only this one's keys that can't be stored
    const failed = waiting[0]?.sender ?? []
    const hasFailed = ({ sender }: UnstoredMessage) => Number(sender.some(address => failed.includes(address)))
    waiting.sort((a, b) => hasFailed(a) - hasFailed(b))
  }
}
