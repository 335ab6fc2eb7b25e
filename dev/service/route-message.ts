import {
  type BinaryNode,
  getBinaryNodeChild,
  getBinaryNodeChildren,
  isJidGroup,
  isJidStatusBroadcast,
  isLidUser,
} from '../../lib/WABinary'
import { addressOf, type Device } from './devices'
import type { ServiceState } from './state'

/** Fans a message out to every device that it was encrypted for. */
export function routeMessage(message: BinaryNode, sender: Device, state: ServiceState): void {
  for (const { device, encs } of recipients(message, sender, state)) {
    const identity = encs.some(({ attrs }) => attrs.type === 'pkmsg') ? 'device-identity' : ''
    device.deliver({
      tag: 'message',
      attrs: envelope(message, sender, device, state),
      content: [...encs, ...getBinaryNodeChildren(message, identity)],
    })
  }
}

interface Recipient {
  device: Device
  encs: BinaryNode[]
}

function recipients(message: BinaryNode, sender: Device, { accounts, groups }: ServiceState): Recipient[] {
  const { to, participant } = message.attrs
  const encs = getBinaryNodeChildren(message, 'enc')
  const forAll = encs.filter(({ attrs }) => attrs.type === 'skmsg')
  const forOne = encs.filter(({ attrs }) => attrs.type !== 'skmsg')

  // A top-level 1:1 `enc` is for a single device: a peer message, or a resend after a retry receipt.
  if (forOne.length) {
    const device = accounts.findDevice(participant ?? to)
    return device ? [{ device, encs: forOne }] : []
  }

  const addressed = new Map<Device, BinaryNode[]>()
  for (const device of groups.get(to)?.readers ?? []) {
    if (device !== sender) addressed.set(device, [])
  }
  for (const { attrs, content } of getBinaryNodeChildren(getBinaryNodeChild(message, 'participants'), 'to')) {
    const device = accounts.findDevice(attrs.jid)
    if (device) addressed.set(device, content as BinaryNode[])
  }
  return [...addressed].map(([device, own]) => ({ device, encs: [...own, ...forAll] }))
}

/** The attributes of the message stanza as delivered to `device`. */
function envelope(message: BinaryNode, sender: Device, device: Device, { groups }: ServiceState): BinaryNode['attrs'] {
  const { id, to, type, category, recipient } = message.attrs
  const { pn, lid, name } = sender.owner
  const about = { id, type, category, notify: name, t: `${Math.floor(Date.now() / 1000)}` }

  if (isJidGroup(to) || isJidStatusBroadcast(to)) {
    const mode = groups.get(to)?.addressing ?? 'pn'
    const other = mode === 'lid' ? { participant_pn: pn } : { participant_lid: lid }
    return { ...about, from: to, participant: addressOf(sender, mode === 'lid'), addressing_mode: mode, ...other }
  }
  const byLid = isLidUser(to)
  return {
    ...about,
    from: addressOf(sender, byLid),
    ...(byLid ? { sender_pn: pn } : { sender_lid: lid }),
    // The sender's own devices get the destination chat as `recipient`, except in peer messages.
    recipient: device.owner === sender.owner && category !== 'peer' ? (recipient ?? to) : undefined,
  }
}
