import type { SocketConfig } from '../../Types/config'
import type { GroupMetadata } from '../../Types/group'
import type { MessageContent } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { encodeNewsletterMessage, encodeWAMessage } from '../../Utils/records/message-plaintext'
import { HOSTED_DEVICE, isHostedLidUser, isHostedPnUser, isJidGroup } from '../../WABinary/jid-utils'
import { getDevicesForSend } from './devices'
import { isOwnUser, type Outgoing, type Sealed } from './outgoing'
import { encNode, encryptForEach } from './participants'
import { answeredInTime, type SendingState } from './state'

/**
 * Encrypts once with our sender key, for a group or a status audience. The sender key is distributed to each device not
 * known to hold it: for a status, to all of them.
 */
export async function sealForGroup(sending: SendingState, outgoing: Outgoing): Promise<Sealed> {
  const { inner, config } = sending
  const { jid, message, me, options, encAttrs } = outgoing
  const { keys } = inner.authState
  const isGroup = isJidGroup(jid)

  const group = isGroup ? await metadataOf(sending, outgoing) : undefined
  const members = group ? group.participants.map(({ id }) => id) : (options.statusJidList ?? [])
  const devices = await getDevicesForSend(sending, members, options.useUserDevicesCache !== false)
  const reported = await patchForAll(config, message)

  const addressingMode = group?.addressingMode ?? 'lid'
  const sealed = await inner.signalRepository.encryptGroupMessage({
    group: jid,
    meId: (addressingMode === 'lid' && me.lid) || me.id,
    data: encodeWAMessage(reported),
  })

  const holders = isGroup ? { ...(await keys.get('sender-key-memory', [jid]))[jid] } : {}
  const lacking = devices.filter(device => !holders[device.jid] && canHoldSenderKey(device)).map(device => device.jid)
  const senderKeyDistributionMessage = {
    groupId: jid,
    axolotlSenderKeyDistributionMessage: sealed.senderKeyDistributionMessage,
  }
  if (lacking.length) config.logger.debug({ jid, count: lacking.length }, 'sending new sender key')
  const { nodes, shouldIncludeDeviceIdentity } = await encryptForEach(
    sending,
    lacking,
    { senderKeyDistributionMessage },
    encAttrs,
  )
  for (const { attrs } of nodes) if (attrs.jid) holders[attrs.jid] = true

  const isForOthers = (address: string) => !isOwnUser(me, address)
  if (members.some(isForOthers) && !devices.some(device => holders[device.jid] && isForOthers(device.jid))) {
    throw new StatusError('All encryptions failed')
  }
  // Committed with the transaction, so only once the message has been sent
  if (nodes.length) await keys.set({ 'sender-key-memory': { [jid]: holders } })

  return {
    content: [
      encNode('skmsg', sealed.ciphertext, encAttrs),
      ...(nodes.length ? [{ tag: 'participants', attrs: {}, content: nodes }] : []),
    ],
    attrs: {
      expiration: group?.ephemeralDuration ? group.ephemeralDuration.toString() : undefined,
      addressing_mode: isGroup ? addressingMode : undefined,
    },
    beginsSession: shouldIncludeDeviceIdentity,
    reported,
  }
}

/** A newsletter is public: its messages are not encrypted. */
export async function plainForNewsletter({ config }: SendingState, { message }: Outgoing): Promise<Sealed> {
  const plaintext = encodeNewsletterMessage(await patchForAll(config, message, []))
  return { content: [{ tag: 'plaintext', attrs: {}, content: plaintext }], beginsSession: false }
}

async function metadataOf({ inner, config }: SendingState, { jid, options }: Outgoing): Promise<GroupMetadata> {
  const cached = options.useCachedGroupMetadata === false ? undefined : await config.cachedGroupMetadata(jid)
  if (!Array.isArray(cached?.participants)) return answeredInTime(inner.groupMetadata(jid))
  config.logger.trace({ jid, participants: cached.participants.length }, 'using cached group metadata')
  return cached
}

async function patchForAll(
  { patchMessageBeforeSending }: SocketConfig,
  message: MessageContent,
  recipientJids?: string[],
): Promise<MessageContent> {
  const patched = await patchMessageBeforeSending(message, recipientJids)
  if (Array.isArray(patched)) throw new StatusError('Per-jid patching is not supported in groups')
  return patched
}

const canHoldSenderKey = ({ jid, device }: { jid: string; device: number }) =>
  device !== HOSTED_DEVICE && !isHostedPnUser(jid) && !isHostedLidUser(jid)
