import { StatusError } from '../../Types/status-error'
import { isLidUser, jidNormalizedUser } from '../../WABinary/jid-utils'
import { getDevicesForSend } from './devices'
import { readContactTokens } from './issue-tokens'
import { deviceSentCopy, isOwnUser, type Outgoing, type StanzaParts } from './outgoing'
import { encryptForEach } from './participants'
import type { SendingState } from './state'

/**
 * Encrypts for every device of the recipient and for our own other devices. Ours don't decide the outcome, except in a
 * message to ourselves: it rejects if none of the recipient's devices gets a copy, or if the key store fails for the
 * phone.
 */
export async function encryptForPerson(sending: SendingState, outgoing: Outgoing): Promise<StanzaParts> {
  const { jid, message, me, options, encAttrs } = outgoing
  const forPhoneOnly = options.additionalAttributes?.category === 'peer'
  const devices = forPhoneOnly ? [jidNormalizedUser(jid)] : await devicesOfBoth(sending, outgoing)
  const own = devices.filter(device => isOwnUser(me, device))
  const others = devices.filter(device => !isOwnUser(me, device))
  const isToSelf = isOwnUser(me, jid)
  if (!(isToSelf ? own : others).length) {
    throw new StatusError(`${jid} has no device to write to`, { statusCode: 404 })
  }

  const [forOwn, forOthers, tokens] = await Promise.all([
    encryptForEach(sending, own, deviceSentCopy(outgoing), encAttrs),
    encryptForEach(sending, others, message, encAttrs),
    forPhoneOnly ? undefined : readContactTokens(sending, jid),
  ])
  const forRecipient = isToSelf ? forOwn : forOthers
  // Left out, as by a full storage, the phone would never know of the message, nor ask for it
  if (forRecipient.storeError) throw forRecipient.storeError
  if (!forRecipient.nodes.length) throw new StatusError('All encryptions failed')
  const nodes = [...forOwn.nodes, ...forOthers.nodes]

  const patched = await sending.config.patchMessageBeforeSending(message, [jid])
  return {
    content: forPhoneOnly
      ? nodes.flatMap(({ content }) => content as [])
      : [{ tag: 'participants', attrs: {}, content: nodes }],
    shouldIncludeDeviceIdentity: forOwn.shouldIncludeDeviceIdentity || forOthers.shouldIncludeDeviceIdentity,
    reportable: Array.isArray(patched)
      ? (patched.find(({ recipientJid }) => recipientJid === jid) ?? patched[0])?.message
      : patched,
    tokens,
  }
}

/** Our devices and the recipient's, except this one. Ours are looked up by LID in a LID chat, and by PN otherwise. */
async function devicesOfBoth(sending: SendingState, { jid, me }: Outgoing): Promise<string[]> {
  const own = jidNormalizedUser(isLidUser(jid) && me.lid ? me.lid : me.id)
  const devices = await getDevicesForSend(sending, [own, jid], true)
  return devices.map(device => device.jid).filter(device => device !== me.id && device !== me.lid)
}
