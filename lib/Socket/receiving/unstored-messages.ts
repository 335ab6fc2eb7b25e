import { pause } from '../../Utils/common/waiting'
import { isStoreError } from '../../Utils/keys/key-store'
import type { BinaryNode } from '../../WABinary/types'
import { addressesOfSender } from './stanza-limits'
import type { ReceivingState, UnstoredMessage } from './state'

const isFrom = (addresses: string[]) => (message: UnstoredMessage) =>
  message.addresses.some(address => addresses.includes(address))

/**
 * Delivers a message in its turn. If the key store fails, as on a full storage, the message waits until that works. Its
 * sender's next ones wait behind it, as they could replace or discard the keys that it needs; others' don't. A message
 * that waits is not answered: if the socket ends first, the service delivers it again at the next login.
 */
export function deliverOnceStorable(
  receiving: ReceivingState,
  node: BinaryNode,
  deliver: () => Promise<void>,
): Promise<void> {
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
    const addresses = addressesOfSender(node)
    if (!unstoredMessages.some(isFrom(addresses)) && (await attempt())) return
    config.logger.warn({ id: node.attrs.id }, 'a message stays unanswered, as the key store fails')
    unstoredMessages.push({ addresses, attempt, release: queueQuota.retain(node) })
    if (unstoredMessages.length === 1) void retry(receiving)
  })
}

async function retry({ inner, config, unstoredMessages: waiting }: ReceivingState): Promise<void> {
  const { delayBetweenTriesMs = 3000 } = config.transactionOpts
  while (await pause(delayBetweenTriesMs, inner.ended)) {
    while (waiting[0] && (await inner.messageMutex.mutex(waiting[0].attempt))) {
      waiting[0].release()
      waiting.shift()
    }
    const [failed] = waiting
    if (!failed) return
    // One failure ends the round, as the others would fail too. But if it is only this sender's keys that can't be
    // stored, the others must not wait for them: so this sender's messages go to the end
    const isFromSender = isFrom(failed.addresses)
    waiting.sort((a, b) => Number(isFromSender(a)) - Number(isFromSender(b)))
  }
}
