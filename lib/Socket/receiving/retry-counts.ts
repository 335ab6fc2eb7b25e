import type { ReceivingState } from './state'

/** Counts belong to a message and to the device that could not read it, or that wrote it. */
export const retryCountKey = (id: string, participant: string | undefined): string => `${id}:${participant ?? '-'}`

const countOf = async ({ msgRetryCache }: ReceivingState, key: string): Promise<number> =>
  (await msgRetryCache.get<number>(key)) ?? 0

/** May this device still get the message again? */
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
