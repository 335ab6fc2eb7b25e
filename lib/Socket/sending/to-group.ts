import type { SocketConfig } from '../../Types/config'
import type { GroupMetadata } from '../../Types/group'
import type { MessageContent } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { encodeNewsletterMessage, encodeWAMessage } from '../../Utils/records/message-plaintext'
import { HOSTED_DEVICE, isHostedLidUser, isHostedPnUser, isJidGroup } from '../../WABinary/jid-utils'
import { getDevicesForSend, type UserDevice } from './devices'
import { isOwnUser, type Outgoing, type StanzaParts } from './outgoing'
import { encNode, encryptForEach, type ParticipantNodes } from './participants'
import { type SendingState, withReplyTimeout } from './state'

/** Encrypts once with our sender key, for a group or a status audience. */
export async function encryptForGroup(sending: SendingState, outgoing: Outgoing): Promise<StanzaParts> {
  const { inner, config } = sending
  const { jid, message, me, options, encAttrs } = outgoing
  const isGroup = isJidGroup(jid)

  const group = isGroup ? await metadataOf(sending, outgoing) : undefined
  const members = group ? group.participants.map(({ id }) => id) : (options.statusJidList ?? [])
  const devices = await getDevicesForSend(sending, members, options.useUserDevicesCache !== false)
  const patched = await patchForAll(config, message)

  const addressingMode = group?.addressingMode ?? 'lid'
  const { ciphertext, senderKeyDistributionMessage } = await inner.signalRepository.encryptGroupMessage({
    group: jid,
    meId: (addressingMode === 'lid' && me.lid) || me.id,
    data: encodeWAMessage(patched),
  })
  const { nodes, shouldIncludeDeviceIdentity } = await distributeSenderKey(sending, outgoing, {
    members,
    devices,
    axolotlSenderKeyDistributionMessage: senderKeyDistributionMessage,
  })

  return {
    content: [
      encNode('skmsg', ciphertext, encAttrs),
      ...(nodes.length ? [{ tag: 'participants', attrs: {}, content: nodes }] : []),
    ],
    attrs: {
      expiration: group?.ephemeralDuration ? group.ephemeralDuration.toString() : undefined,
      addressing_mode: isGroup ? addressingMode : undefined,
    },
    shouldIncludeDeviceIdentity,
    reportable: patched,
  }
}

interface SenderKeyDistribution {
  members: string[]
  devices: UserDevice[]
  axolotlSenderKeyDistributionMessage: Uint8Array
}

/**
 * Encrypts our sender key for each device not known to hold it: for a status, for all of them. Rejects if there are
 * other members, but none of their devices has the key.
 */
async function distributeSenderKey(
  sending: SendingState,
  { jid, me, encAttrs }: Outgoing,
  { members, devices, axolotlSenderKeyDistributionMessage }: SenderKeyDistribution,
): Promise<ParticipantNodes> {
  const { keys } = sending.inner.authState
  const holders = isJidGroup(jid) ? { ...(await keys.get('sender-key-memory', [jid]))[jid] } : {}
  const lacking = devices.filter(device => !holders[device.jid] && canHoldSenderKey(device)).map(device => device.jid)
  if (lacking.length) sending.config.logger.debug({ jid, count: lacking.length }, 'sending new sender key')
  const participants = await encryptForEach(
    sending,
    lacking,
    { senderKeyDistributionMessage: { groupId: jid, axolotlSenderKeyDistributionMessage } },
    encAttrs,
  )
  for (const { attrs } of participants.nodes) if (attrs.jid) holders[attrs.jid] = true

  const isForOthers = (address: string) => !isOwnUser(me, address)
  if (members.some(isForOthers) && !devices.some(device => holders[device.jid] && isForOthers(device.jid))) {
    throw new StatusError('All encryptions failed')
  }
  // Committed with the transaction, so only once the message has been sent
  if (participants.nodes.length) await keys.set({ 'sender-key-memory': { [jid]: holders } })
  return participants
}

/** A newsletter is public: its messages are not encrypted. */
export async function encodeForNewsletter({ config }: SendingState, { message }: Outgoing): Promise<StanzaParts> {
  const plaintext = encodeNewsletterMessage(await patchForAll(config, message, []))
  return { content: [{ tag: 'plaintext', attrs: {}, content: plaintext }], shouldIncludeDeviceIdentity: false }
}

async function metadataOf({ inner, config }: SendingState, { jid, options }: Outgoing): Promise<GroupMetadata> {
  const cached = options.useCachedGroupMetadata === false ? undefined : await config.cachedGroupMetadata(jid)
  if (!Array.isArray(cached?.participants)) return withReplyTimeout(inner.groupMetadata(jid))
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
