import { KEY_BUNDLE_TYPE } from '../../Defaults/constants'
import { encodeBigEndian } from '../../Utils/common/numbers'
import { encodeSignedDeviceIdentity } from '../../Utils/connection/validate-connection'
import { decodeMessageNode } from '../../Utils/incoming/decode-wa-message'
import { xmppPreKey, xmppSignedPreKey } from '../../Utils/keys/signal'
import type { BinaryNode } from '../../WABinary/types'
import { dropBrokenSession } from './broken-sessions'
import { offerPreKey } from './offered-pre-keys'
import { requestPlaceholderResend } from './phone-requests'
import { retryCountKey } from './retry-counts'
import { authorOf } from './stanza-limits'
import type { ReceivingState } from './state'

/** The last retry count at which a placeholder resend is requested as well. */
const MAX_RETRY_WITH_PHONE_REQUEST = 2

/**
 * Sends a retry receipt for a message that could not be decrypted. From the second retry on, or if forced, it includes
 * a key bundle for a new session. Sends nothing once `maxMsgRetryCount` is reached.
 */
export async function sendRetryRequest(
  receiving: ReceivingState,
  message: BinaryNode,
  forceIncludeKeys = false,
): Promise<void> {
  const { inner, config } = receiving
  const { id, from, participant, recipient, t } = message.attrs
  const retryCount = await nextRetryCount(receiving, message)
  if (!retryCount) return

  // A group or broadcast message may lack only the sender key, which is no reason to drop the 1:1 session
  if (retryCount > 1 && from && !participant) await recreateSession(receiving, from, retryCount)
  if (retryCount <= MAX_RETRY_WITH_PHONE_REQUEST) await askPhoneToo(receiving, message)

  const node = (tag: string, content: BinaryNode['content']): BinaryNode => ({ tag, attrs: {}, content })
  await inner.sendNode({
    tag: 'receipt',
    attrs: { id, type: 'retry', to: from, recipient, participant },
    content: [
      { tag: 'retry', attrs: { count: `${retryCount}`, id, t, v: '1', error: '0' } },
      node('registration', encodeBigEndian(inner.authState.creds.registrationId)),
      ...(retryCount > 1 || forceIncludeKeys
        ? [node('keys', await keysForNewSession(receiving, authorOf(message.attrs)))]
        : []),
    ],
  })
  config.logger.info({ msgAttrs: message.attrs, retryCount }, 'sent retry receipt')
}

/** Increments and returns the retry count. At the limit, resets it and returns `undefined`. */
async function nextRetryCount(
  { inner, config, msgRetryCache }: ReceivingState,
  { attrs: { id = '', participant } }: BinaryNode,
): Promise<number | undefined> {
  const { messageRetryManager: manager } = inner
  const key = retryCountKey(id, participant)
  const earlier = manager ? manager.getRetryCount(id) : ((await msgRetryCache.get<number>(key)) ?? 0)
  if (earlier >= config.maxMsgRetryCount) {
    config.logger.debug(
      { msgId: id, retryCount: earlier },
      manager ? 'reached retry limit with new retry manager, clearing' : 'reached retry limit, clearing',
    )
    // The sender chose the id, so a message of ours with the same id must stay in the retry cache
    manager?.giveUpRetries(id)
    await msgRetryCache.del(key)
    return undefined
  }
  const retryCount = manager ? manager.incrementRetryCount(id) : earlier + 1
  await msgRetryCache.set(key, retryCount)
  return retryCount
}

/** The session may be the cause. The sender starts a new one from the key bundle in our receipt. */
async function recreateSession(receiving: ReceivingState, fromJid: string, retryCount: number): Promise<void> {
  const { logger } = receiving.config
  try {
    const reason = await dropBrokenSession(receiving, fromJid)
    if (reason) logger.debug({ fromJid, retryCount, reason }, 'recreating session for retry')
  } catch (error) {
    logger.warn({ error, fromJid }, 'failed to check session recreation')
  }
}

/**
 * Our phone may have decrypted the message, so request a placeholder resend too. The retry manager defers that to give
 * the sender time to resend; without a manager it is awaited before the retry receipt goes out.
 */
async function askPhoneToo(receiving: ReceivingState, message: BinaryNode): Promise<void> {
  const { inner, config } = receiving
  const { id = '', lid = '' } = inner.authState.creds.me ?? {}
  const { key } = decodeMessageNode(message, id, lid).fullMessage
  const { messageRetryManager: manager } = inner
  const ask = async () => {
    try {
      const requestId = await requestPlaceholderResend(receiving, key)
      config.logger.debug(
        manager
          ? `sendRetryRequest: requested placeholder resend (${requestId}) for message ${key.id} (scheduled)`
          : `sendRetryRequest: requested placeholder resend for message ${requestId}`,
      )
    } catch (error) {
      const about = { error, msgId: key.id }
      config.logger.warn(about, manager ? 'failed to send scheduled phone request' : 'failed to send phone request')
    }
  }
  if (manager) manager.schedulePhoneRequest(key.id!, ask)
  else await ask()
}

/** Our key bundle, with a one-time pre-key reserved for `device`. */
async function keysForNewSession(receiving: ReceivingState, device: string): Promise<BinaryNode[]> {
  const { creds } = receiving.inner.authState
  const { id, pair } = await offerPreKey(receiving, device)
  return [
    { tag: 'type', attrs: {}, content: KEY_BUNDLE_TYPE },
    { tag: 'identity', attrs: {}, content: creds.signedIdentityKey.public },
    xmppPreKey(pair, id),
    xmppSignedPreKey(creds.signedPreKey),
    { tag: 'device-identity', attrs: {}, content: encodeSignedDeviceIdentity(creds.account!, true) },
  ]
}
