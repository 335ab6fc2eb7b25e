import type { ReceivingState } from './state'

/**
 * Retries are counted per message and participant: the requester for our messages, the group sender for incoming ones.
 */
export const retryCountKey = (id: string, participant: string | undefined): string => `${id}:${participant ?? '-'}`

const countOf = async ({ msgRetryCache }: ReceivingState, key: string): Promise<number> =>
  (await msgRetryCache.get<number>(key)) ?? 0

/** Whether this device is still below the resend limit for the message. */
export const willSendMessageAgain = async (
  receiving: ReceivingState,
  id: string,
  participant: string,
): Promise<boolean> => (await countOf(receiving, retryCountKey(id, participant))) < receiving.config.maxMsgRetryCount

export async function updateSendMessageAgainCount(
  receiving: ReceivingState,
  id: string,
  participant: string,
): Promise<void> {
  const key = retryCountKey(id, participant)
  await receiving.msgRetryCache.set(key, (await countOf(receiving, key)) + 1)
}
