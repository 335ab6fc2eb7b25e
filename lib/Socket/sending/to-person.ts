import { StatusError } from '../../Types/status-error'
import { isLidUser, jidNormalizedUser } from '../../WABinary/jid-utils'
import { readContactTokens } from './contact-tokens'
import { getUSyncDevices } from './devices'
import { deviceSentCopy, isOwnUser, type Outgoing, type Sealed } from './outgoing'
import { encryptForEach } from './participants'
import type { SendingState } from './state'

/**
 * Encrypts for every device of one person, and for the account's own other devices. Those never decide: the message is
 * lost when the person would get nothing, and only then.
 */
export async function sealForPerson(sending: SendingState, outgoing: Outgoing): Promise<Sealed> {
  const { jid, message, me, options, encAttrs } = outgoing
  const isToSelf = isOwnUser(me, jid)
  const isRecipient = (device = '') => isOwnUser(me, device) === isToSelf
  const forPhoneOnly = options.additionalAttributes?.category === 'peer'

  const devices = forPhoneOnly ? [jidNormalizedUser(jid)] : await devicesOfBoth(sending, outgoing)
  if (!devices.some(isRecipient)) throw new StatusError(`${jid} has no device to write to`, { statusCode: 404 })

  const [{ nodes, shouldIncludeDeviceIdentity }, tokens] = await Promise.all([
    encryptForEach(sending, devices, message, encAttrs, deviceSentCopy(outgoing)),
    forPhoneOnly ? undefined : readContactTokens(sending, jid),
  ])
  if (!nodes.some(({ attrs }) => isRecipient(attrs.jid))) throw new StatusError('All encryptions failed')

  const patched = await sending.config.patchMessageBeforeSending(message, [jid])
  return {
    content: forPhoneOnly
      ? nodes.flatMap(({ content }) => content as [])
      : [{ tag: 'participants', attrs: {}, content: nodes }],
    beginsSession: shouldIncludeDeviceIdentity,
    reported: Array.isArray(patched)
      ? (patched.find(({ recipientJid }) => recipientJid === jid) ?? patched[0])?.message
      : patched,
    tokens,
  }
}

/** The own devices first. Both are looked up under the kind of address that the conversation goes by. */
async function devicesOfBoth(sending: SendingState, { jid, me }: Outgoing): Promise<string[]> {
  const own = jidNormalizedUser(isLidUser(jid) && me.lid ? me.lid : me.id)
  const devices = await getUSyncDevices(sending, [own, jid], true, false)
  const others = devices.map(device => device.jid).filter(device => device !== me.id && device !== me.lid)
  return [...others.filter(device => isOwnUser(me, device)), ...others.filter(device => !isOwnUser(me, device))]
}
