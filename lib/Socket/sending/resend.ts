import type { MessageContent } from '../../Types/message'
import { encodeWAMessage } from '../../Utils/records/message-plaintext'
import { isJidGroup } from '../../WABinary/jid-utils'
import { deviceSentCopy, isOwnUser, type Outgoing, type StanzaParts, usesSenderKey } from './outgoing'
import { encNode, encryptForEach } from './participants'
import type { SendingState } from './state'

/**
 * Re-encrypts for the device that sent a retry receipt. The stanza carries the message twice: under `participants`, and
 * as a top-level `enc` with the retry count.
 */
export async function encryptForResend(
  sending: SendingState,
  outgoing: Outgoing,
  { jid: device, count }: { jid: string; count: number },
): Promise<StanzaParts> {
  const { jid, message, me, encAttrs } = outgoing
  const isOwn = isOwnUser(me, device)
  const { nodes } = await encryptForEach(sending, [device], message, encAttrs, deviceSentCopy(outgoing))

  const content = usesSenderKey(jid) ? await withSenderKey(sending, outgoing) : message
  const { type, ciphertext } = await sending.inner.signalRepository.encryptMessage({
    jid: device,
    data: encodeWAMessage(isOwn ? { deviceSentMessage: { destinationJid: jid, message: content } } : content),
  })
  return {
    content: [
      encNode(type, ciphertext, { count: count.toString() }),
      ...(nodes.length ? [{ tag: 'participants', attrs: {}, content: nodes }] : []),
    ],
    attrs: isJidGroup(jid)
      ? { participant: device }
      : { to: device, device_fanout: usesSenderKey(jid) ? undefined : 'false', recipient: isOwn ? jid : undefined },
    shouldIncludeDeviceIdentity: true,
  }
}

/** Attaches our sender key distribution message, since the device may lack the sender key. */
async function withSenderKey(
  { inner, config }: SendingState,
  { jid: group, message, me }: Outgoing,
): Promise<MessageContent> {
  const { signalRepository } = inner
  try {
    for (const meId of [me.lid, me.id]) {
      if (!meId || !(await signalRepository.hasSenderKey({ group, meId }))) continue
      const axolotlSenderKeyDistributionMessage = await signalRepository.getSenderKeyDistributionMessage({
        group,
        meId,
      })
      return { ...message, senderKeyDistributionMessage: { groupId: group, axolotlSenderKeyDistributionMessage } }
    }
  } catch (error) {
    config.logger.warn({ jid: group, error }, 'failed to build SKDM for retry, sending without it')
  }
  return message
}
