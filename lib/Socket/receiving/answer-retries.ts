import type { MessageContent, WAMessageKey } from '../../Types/message'
import { addressesOf } from '../../Utils/keys/addresses'
import { extractE2ESessionFromRetryReceipt } from '../../Utils/keys/signal'
import { getBinaryNodeChild, getBinaryNodeChildUInt } from '../../WABinary/generic-utils'
import { isAnyLidUser, isJidGroup, isJidStatusBroadcast, jidDecode, jidNormalizedUser } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { dropBrokenSession, dropSession } from './broken-sessions'
import { updateSendMessageAgainCount, willSendMessageAgain } from './retry-counts'
import { authorOf } from './stanza-limits'
import type { ReceivingState } from './state'

/** A retry receipt from a device that could not decrypt our messages. */
interface RetryReceipt {
  device: string
  /** All known addresses of the device. */
  deviceAddresses: string[]
  chat: string
  /** The first of the requested ids that was found, or else the receipt's own. */
  id: string
  /** The receipt's retry count. */
  attempt: number
  node: BinaryNode
}

/**
 * Answers a retry receipt: resends the messages that are found, or else only renews the session. The key's
 * `participant` is the requesting device.
 */
export async function sendMessagesAgain(
  receiving: ReceivingState,
  { remoteJid, participant }: WAMessageKey,
  ids: string[],
  node: BinaryNode,
): Promise<void> {
  const device = participant!
  const chat = jidNormalizedUser(remoteJid)
  const deviceAddresses = await addressesOf(device, receiving.inner.signalRepository)
  if (!deviceAddresses.map(jidNormalizedUser).includes(jidNormalizedUser(authorOf(node.attrs)))) {
    return receiving.config.logger.info({ attrs: node.attrs }, "recv retry request in somebody else's name")
  }

  // Look up first, so that made-up ids cost no request, session or cache entry for a stranger
  const messages = await findMessages(receiving, chat, ids, deviceAddresses)
  const [id = ids[0]!] = messages.keys()
  const attempt = Number(getBinaryNodeChild(node, 'retry')?.attrs.count) || 1
  const receipt = { device, deviceAddresses, chat, id, attempt, node }
  await (messages.size ? renewAndResend(receiving, receipt, messages) : renewInBackground(receiving, receipt))
}

/**
 * Renews the session and resends the messages: to the whole chat if a primary device asks, since its companions may
 * lack them too.
 */
async function renewAndResend(
  receiving: ReceivingState,
  receipt: RetryReceipt,
  messages: Map<string, MessageContent>,
): Promise<void> {
  const { inner, config } = receiving
  const { device, chat, attempt } = receipt
  if (!(await willSendMessageAgain(receiving, receipt.id, device))) return
  await updateSendMessageAgainCount(receiving, receipt.id, device)

  const renewal = await renewSession(receiving, receipt)
  const { hasNewSession } = renewal
  // A resend would ask for the keys once more, and all invitations wait for the answer
  if (!hasNewSession && !(await inner.signalRepository.validateSession(device)).exists) return
  if (isJidGroup(chat)) await clearSenderKeyMemory(receiving, chat)
  // A status's audience is known only to its original caller
  const sendToAll = !jidDecode(device)?.device && !isJidStatusBroadcast(chat)
  config.logger.debug({ participant: device, sendToAll, ...renewal }, 'prepared session for retry resend')

  const to = sendToAll ? { useUserDevicesCache: false } : { participant: { jid: device, count: attempt } }
  for (const [id, message] of messages) {
    if (!(await willSendMessageAgain(receiving, id, device))) {
      config.logger.debug({ jid: chat, id }, NOT_AVAILABLE)
      continue
    }
    // Counted per receipt above and per resend here: at the default limit of 5, the first message is resent twice
    // In its old session the device may fail again: that neither counts nor settles it
    if (hasNewSession) await updateSendMessageAgainCount(receiving, id, device)
    await inner.relayMessage(chat, message, { messageId: id, ...to })
    if (hasNewSession && !sendToAll) inner.messageRetryManager?.markRetrySuccess(id)
  }
}

/** Without a message to resend, a device that had a session gets a new one, to read the next message with. */
async function renewInBackground(receiving: ReceivingState, receipt: RetryReceipt): Promise<void> {
  const { inner, renewalMutex } = receiving
  const { device, deviceAddresses, chat } = receipt
  if (!(await inner.signalRepository.validateSession(device)).exists) return
  // The device's renewals are counted together, whatever ids and address it uses
  const counted = ['', deviceAddresses.find(isAnyLidUser) ?? device] as const
  if (!(await willSendMessageAgain(receiving, ...counted))) return
  await updateSendMessageAgainCount(receiving, ...counted)

  const renew = async () => {
    if (inner.ended.aborted) return
    await renewSession(receiving, receipt)
    if (isJidGroup(chat)) await clearSenderKeyMemory(receiving, chat, deviceAddresses)
  }
  // In the background: the stanzas behind this one don't wait for the server's answer
  renewalMutex.mutex(renew).catch(error => inner.onUnexpectedError(error, 'renewing a session'))
}

const NOT_AVAILABLE = 'recv retry request, but message not available'

/** Looks up the ids in this chat only, under its PN or LID. */
async function findMessages(
  receiving: ReceivingState,
  chat: string,
  ids: string[],
  deviceAddresses: string[],
): Promise<Map<string, MessageContent>> {
  const [, remoteJidAlt] = (await addressesOf(chat, receiving.inner.signalRepository)).map(jidNormalizedUser)
  const key = { remoteJid: chat, remoteJidAlt, fromMe: true, participant: deviceAddresses[0] }
  const messages = new Map<string, MessageContent>()
  for (const id of new Set(ids.filter(Boolean))) {
    const message = await findMessage(receiving, { ...key, id }, deviceAddresses)
    if (message) messages.set(id, message)
  }
  return messages
}

/** One of our own messages of the last minutes, under either address of its chat. */
export function findRecentMessage(
  { inner: { messageRetryManager: manager } }: ReceivingState,
  { remoteJid, remoteJidAlt, id }: WAMessageKey,
): MessageContent | undefined {
  const find = (jid: string | null | undefined) => (jid && id ? manager?.getRecentMessage(jid, id)?.message : undefined)
  return find(remoteJid) ?? find(remoteJidAlt)
}

async function findMessage(
  receiving: ReceivingState,
  key: WAMessageKey,
  deviceAddresses: string[],
): Promise<MessageContent | undefined> {
  const { logger, getMessage } = receiving.config
  const { remoteJid: jid, id } = key
  const recent = findRecentMessage(receiving, key)
  if (recent) {
    logger.debug({ jid, id }, 'found message in retry cache')
    return recent
  }
  const message = await getMessage(key, deviceAddresses)
  logger.debug({ jid, id }, message ? 'found message via getMessage' : NOT_AVAILABLE)
  return message
}

/** How the session with the device was renewed, for the log. */
interface Renewal {
  /** False if the server gave no key bundle. */
  hasNewSession: boolean
  injectedFromBundle: boolean
  shouldRecreateSession: boolean
  recreateReason?: string
}

/**
 * Starts a new session from the receipt's key bundle, or else from one fetched from the server. Without either, the
 * device gets its message in the old session: if it can't read that, its next retry receipt has a key bundle.
 */
async function renewSession(receiving: ReceivingState, receipt: RetryReceipt): Promise<Renewal> {
  const { inner, config } = receiving
  const { device, attempt } = receipt
  const injectedFromBundle = await injectSessionFromReceipt(receiving, receipt)
  if (await isStale(receiving, receipt)) await dropSession(receiving, device)
  if (injectedFromBundle) return { hasNewSession: true, injectedFromBundle, shouldRecreateSession: false }

  const recreateReason = attempt > 1 ? await recreateSession(receiving, receipt) : undefined
  const hasNewSession = await inner.assertSessions([device], true).catch(error => {
    config.logger.warn({ error, participant: device }, 'no keys for a device that asks for a resend')
    return false
  })
  return { hasNewSession, injectedFromBundle, shouldRecreateSession: recreateReason !== undefined, recreateReason }
}

/** Starts a session from the receipt's key bundle. Returns whether it did. */
async function injectSessionFromReceipt(
  { inner, config }: ReceivingState,
  { device: participant, attempt: retryCount, node }: RetryReceipt,
): Promise<boolean> {
  const session = extractE2ESessionFromRetryReceipt(node)
  if (!session) return false
  try {
    await inner.signalRepository.injectE2ESession({ jid: participant, session })
    config.logger.debug({ participant, retryCount }, 'injected session from retry receipt key bundle')
    return true
  } catch (error) {
    config.logger.warn({ error, participant }, 'failed to inject session from retry receipt')
    return false
  }
}

/** The retry count at which the base key is saved, so that the next retry can tell whether the session has changed. */
const BASE_KEY_CHECK_RETRY = 2

/** Whether the device's registration id has changed, or the base key is still the one saved at an earlier retry. */
async function isStale(
  { inner, config }: ReceivingState,
  { device: participant, id, attempt: retryCount, node }: RetryReceipt,
): Promise<boolean> {
  const { messageRetryManager: manager, signalRepository } = inner
  const session = await signalRepository.getSessionInfo(participant)
  if (!session) return false
  const received = getBinaryNodeChildUInt(node, 'registration', 4)
  const { registrationId: stored, baseKey } = session
  if (received && stored && received !== stored) {
    config.logger.info({ participant, stored, received }, 'reg id mismatch on retry without bundle, deleting session')
    return true
  }

  const entry = [signalRepository.jidToSignalProtocolAddress(participant), id] as const
  if (retryCount === BASE_KEY_CHECK_RETRY) manager?.saveBaseKey(...entry, baseKey)
  if (retryCount <= BASE_KEY_CHECK_RETRY) return false
  const isUnchanged = manager?.hasSameBaseKey(...entry, baseKey)
  manager?.deleteBaseKey(...entry)
  if (!isUnchanged) return false
  config.logger.warn({ participant, retryCount }, 'base key collision on retry, forcing fresh session')
  return true
}

/** `dropBrokenSession` with logging. Returns the reason if the session was dropped; never rejects. */
async function recreateSession(
  receiving: ReceivingState,
  { device: participant, attempt: retryCount }: RetryReceipt,
): Promise<string | undefined> {
  const { logger } = receiving.config
  try {
    const reason = await dropBrokenSession(receiving, participant)
    if (reason) logger.debug({ participant, retryCount, reason }, 'recreating session for outgoing retry')
    return reason
  } catch (error) {
    logger.warn({ error, participant }, 'failed to check session recreation for outgoing retry')
    return undefined
  }
}

/**
 * Makes the next group message distribute the sender key again: to everyone, since other devices may lack it too, or to
 * one device, given by its addresses.
 */
async function clearSenderKeyMemory({ inner }: ReceivingState, group: string, device?: string[]): Promise<void> {
  const { creds, keys } = inner.authState
  const { jidToSignalProtocolAddress: addressOf } = inner.signalRepository
  const addresses = device?.map(addressOf)
  const clear = async () => {
    const { [group]: holders } = await keys.get('sender-key-memory', [group])
    const others = Object.entries(holders ?? {}).filter(([jid]) => addresses && !addresses.includes(addressOf(jid)))
    await keys.set({ 'sender-key-memory': { [group]: others.length ? Object.fromEntries(others) : null } })
  }
  // Under the transaction key of outgoing messages, which write this row too
  await keys.transaction(clear, creds.me!.id)
}
