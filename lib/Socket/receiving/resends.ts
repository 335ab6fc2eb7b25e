import type { WAMessageContent, WAMessageKey } from '../../Types/message'
import type { LIDMappingStore } from '../../Types/signal'
import { extractE2ESessionFromRetryReceipt } from '../../Utils/signal'
import { getBinaryNodeChild, getBinaryNodeChildUInt } from '../../WABinary/generic-utils'
import { isJidGroup, isJidStatusBroadcast, isLidUser, jidDecode, jidNormalizedUser } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { dropSession, giveUpBrokenSession } from './broken-sessions'
import { updateSendMessageAgainCount, willSendMessageAgain } from './retry-counts'
import type { ReceivingState } from './state'

/** A device that asks for own messages, because it could not read them. */
interface Request {
  device: string
  chat: string
  /** How often it has asked, by its own count. */
  attempt: number
  receipt: BinaryNode
}

/**
 * Sends own messages again, in a new session with the device that could not read them. The key names the chat and, as
 * participant, that device. When a phone asks, the whole chat gets them: what it lacks its linked devices may lack too.
 */
export async function sendMessagesAgain(
  receiving: ReceivingState,
  { remoteJid, participant }: WAMessageKey,
  ids: string[],
  receipt: BinaryNode,
): Promise<void> {
  const { inner, config } = receiving
  const device = participant!
  const chat = jidNormalizedUser(remoteJid)
  const attempt = Number(getBinaryNodeChild(receipt, 'retry')?.attrs.count) || 1
  const request = { device, chat, attempt, receipt }

  await renewSession(receiving, request)
  if (isJidGroup(chat)) await forgetHoldersOfSenderKey(receiving, chat)

  // Nobody but the caller of the first time knows who may see a status
  const isForAll = !jidDecode(device)?.device && !isJidStatusBroadcast(chat)
  const to = isForAll ? { useUserDevicesCache: false } : { participant: { jid: device, count: attempt } }
  for (const id of ids) {
    const message = await findMessage(receiving, request, id)
    if (!message || !(await willSendMessageAgain(receiving, id, device))) {
      config.logger.debug({ jid: chat, id }, 'recv retry request, but message not available')
      continue
    }
    // On top of the receipt's own count: a device gets a message two more times, not five
    await updateSendMessageAgainCount(receiving, id, device)
    await inner.relayMessage(chat, message, { messageId: id, ...to })
    if (!isForAll) inner.messageRetryManager?.markRetrySuccess(id)
  }
}

async function findMessage(
  { inner, config }: ReceivingState,
  { device, chat }: Request,
  id: string,
): Promise<WAMessageContent | undefined> {
  const recent = inner.messageRetryManager?.getRecentMessage(chat, id)
  if (recent) return recent.message
  const key = { remoteJid: chat, fromMe: true, id, participant: device }
  return config.getMessage(key, await addressesOf(inner.signalRepository.lidMapping, device))
}

/** The app may know the device's user by the other address. */
async function addressesOf(lidMapping: LIDMappingStore, device: string): Promise<string[]> {
  const other = isLidUser(device) ? lidMapping.getPNForLID(device) : lidMapping.getLIDForPN(device)
  return [device, (await other.catch(() => null)) ?? device]
}

/** Of the keys that came with the receipt, or else of new ones from the service. */
async function renewSession(receiving: ReceivingState, request: Request): Promise<void> {
  const { device, attempt } = request
  const isRenewed = await acceptKeys(receiving, request)
  if (await isStale(receiving, request)) await dropSession(receiving, device)
  else if (!isRenewed && attempt > 1) await giveUpBrokenSession(receiving, device, attempt)
  if (!isRenewed) await receiving.inner.assertSessions([device], true)
}

/** Begins a session with the keys in the receipt. Tells whether that worked. */
async function acceptKeys({ inner, config }: ReceivingState, { device, receipt }: Request): Promise<boolean> {
  const session = extractE2ESessionFromRetryReceipt(receipt)
  if (!session) return false
  try {
    await inner.signalRepository.injectE2ESession({ jid: device, session })
    return true
  } catch (error) {
    config.logger.warn({ error, device }, 'failed to inject session from retry receipt')
    return false
  }
}

/** The attempt at which the session is noted, to see whether the next one finds another. */
const NOTED_ATTEMPT = 2

/** Does the session belong to an earlier life of the device, or has an earlier attempt failed to renew it? */
async function isStale({ inner }: ReceivingState, { device, attempt, receipt }: Request): Promise<boolean> {
  const { messageRetryManager: manager, signalRepository } = inner
  const session = await signalRepository.getSessionInfo(device)
  if (!session) return false
  const registrationId = getBinaryNodeChildUInt(receipt, 'registration', 4)
  if (registrationId && session.registrationId && registrationId !== session.registrationId) return true

  const noted = [signalRepository.jidToSignalProtocolAddress(device), receipt.attrs.id ?? ''] as const
  if (attempt === NOTED_ATTEMPT) manager?.saveBaseKey(...noted, session.baseKey)
  if (attempt <= NOTED_ATTEMPT) return false
  const isUnchanged = manager?.hasSameBaseKey(...noted, session.baseKey)
  manager?.deleteBaseKey(...noted)
  return !!isUnchanged
}

/** Whoever lacks the group key may not be alone: the next message in the group brings it to everyone again. */
async function forgetHoldersOfSenderKey({ inner }: ReceivingState, group: string): Promise<void> {
  const { creds, keys } = inner.authState
  // In turn with the messages that are leaving, which write down whom they gave it
  await keys.transaction(() => keys.set({ 'sender-key-memory': { [group]: null } }), creds.me!.id)
}
