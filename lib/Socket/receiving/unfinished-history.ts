import { proto } from '../../../ZIZidur'
import type { ReceivingState } from './state'

/**
 * Once the offline queue has been delivered, retries the history downloads that earlier logins did not complete. That
 * takes no message mutex: a slow download would hold up all messages.
 */
export function resumeHistory({ inner, config }: ReceivingState): void {
  const { creds } = inner.authState
  const records = creds.processedHistoryMessages ?? []
  inner.ev.on('connection.update', async ({ receivedPendingNotifications }) => {
    if (!receivedPendingNotifications) return
    for (const record of records) {
      const { unfinished, ...message } = record
      // Each attempt replaces the record
      const isUntouched = creds.processedHistoryMessages.includes(record)
      if (!unfinished || !isUntouched || inner.ended.aborted) continue
      try {
        await inner.upsertMessage({ ...message, message: proto.Message.decode(unfinished.message) }, 'append')
      } catch (error) {
        config.logger.error({ error, id: message.key.id }, 'error in resuming history')
      }
    }
  })
}
