import type { ReceivingState } from './state'

/**
 * A device and this one keep failing to read each other: gives up the session between them, so that the next message
 * begins a new one. A session that was new within the hour gets more time. Tells the reason when it was given up.
 */
export async function giveUpBrokenSession(receiving: ReceivingState, device: string): Promise<string | undefined> {
  const { inner, config } = receiving
  const { messageRetryManager, signalRepository } = inner
  if (!config.enableAutoSessionRecreation || !messageRetryManager) return undefined
  const { exists } = await signalRepository.validateSession(device)
  const { recreate, reason } = messageRetryManager.shouldRecreateSession(device, exists)
  if (!recreate) return undefined
  await dropSession(receiving, device)
  return reason
}

/** In turn with the messages that are leaving: one that had counted on the session would leave without this device. */
export function dropSession({ inner }: ReceivingState, device: string): Promise<void> {
  const { creds, keys } = inner.authState
  return keys.transaction(() => inner.signalRepository.deleteSession([device]), creds.me!.id)
}
