import type { ReceivingState } from './state'

/**
 * Deletes the session with a device after repeated decryption failures, so that the next message starts a new one. An
 * existing session is dropped at most once an hour per device. Returns the reason if it was dropped.
 */
export async function dropBrokenSession(receiving: ReceivingState, device: string): Promise<string | undefined> {
  const { inner, config } = receiving
  const { messageRetryManager, signalRepository } = inner
  if (!config.enableAutoSessionRecreation || !messageRetryManager) return undefined
  const { exists } = await signalRepository.validateSession(device)
  const { recreate, reason } = messageRetryManager.shouldRecreateSession(device, exists)
  if (!recreate) return undefined
  await dropSession(receiving, device)
  return reason
}

/** Serialised with outgoing messages: one that was relying on the session would be sent without this device. */
export function dropSession({ inner }: ReceivingState, device: string): Promise<void> {
  const { creds, keys } = inner.authState
  return keys.transaction(() => inner.signalRepository.deleteSession([device]), creds.me!.id)
}
