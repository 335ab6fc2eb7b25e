/*
 * Passes receipts and calls from one device to others, swapping the destination address for the
 * sender's own, in the address form (LID or PN) that the destination uses.
 */
import { type BinaryNode, isJidGroup, isLidUser } from '../../lib/WABinary'
import { addressOf, type Device } from './devices'
import type { ServiceState } from './state'

/** Forwards a receipt to the device that it is addressed to. */
export function routeReceipt({ attrs, content }: BinaryNode, sender: Device, { accounts, groups }: ServiceState): void {
  const { id, type, to, participant, recipient } = attrs
  const from = addressOf(sender, isJidGroup(to) ? groups.get(to)?.addressing === 'lid' : isLidUser(to))
  // In a group, `from` stays the group and the sender moves to `participant`; elsewhere the sender
  // itself is `from`.
  const parties = isJidGroup(to) ? { from: to, participant: from } : { from, recipient }
  // A `participant` wins over `to`, which in a group names no single device. A receipt for an
  // unknown device is dropped silently.
  accounts
    .findDevice(participant ?? to)
    ?.deliver({ tag: 'receipt', attrs: { id, type, ...parties, t: now() }, content })
}

/** Forwards a call stanza to every device of its recipient. */
export function routeCall({ attrs, content }: BinaryNode, sender: Device, { accounts }: ServiceState): void {
  const from = addressOf(sender, isLidUser(attrs.to))
  for (const device of accounts.find(attrs.to)?.readers ?? []) {
    device.deliver({ tag: 'call', attrs: { id: attrs.id, from, t: now() }, content })
  }
}

const now = () => `${Math.floor(Date.now() / 1000)}`
