import {
  type BinaryNode,
  getBinaryNodeChild,
  getBinaryNodeChildBuffer,
  getBinaryNodeChildren,
  isLidUser,
} from '../../../lib/WABinary'
import type { Account } from '../accounts'
import { type Device, deviceAddress } from '../devices'
import type { World } from '../world'
import { type Handlers, loggedIn, Refusal } from './handler'

const MISSING_TOKEN = 463

export const messageHandlers: Handlers = {
  message(message, connection, world) {
    const sender = loggedIn(connection)
    const { id, to, type } = message.attrs
    const recipient = world.accounts.find(to)
    if (!recipient) throw new Refusal(404, 'item-not-found')
    checkToken(message, recipient)

    connection.send({ tag: 'ack', attrs: { id, from: to, class: 'message', type, t: now() } })
    for (const { device, enc } of addressed(message, world)) {
      device.deliver(passOn(message, sender, device, enc))
    }
  },

  /** Says that a message has arrived, so it is not sent again; its author learns it too. */
  receipt(receipt, connection, { accounts }) {
    const device = loggedIn(connection)
    const { id, to, type, ...rest } = receipt.attrs
    device.acknowledge(id)
    connection.send({ tag: 'ack', attrs: { id, from: to, class: 'receipt', type } })
    const from = addressOf(device, isLidUser(to))
    accounts.findDevice(to)?.deliver({ ...receipt, attrs: { ...rest, id, type, from, t: now() } })
  },
  ack(ack, connection) {
    loggedIn(connection).acknowledge(ack.attrs.id)
  },
}

function checkToken(message: BinaryNode, recipient: Account): void {
  if (!recipient.requiresToken) return
  const token = getBinaryNodeChildBuffer(message, 'tctoken')
  if (!token || !recipient.token.equals(token)) throw new Refusal(MISSING_TOKEN, 'missing token')
}

/**
 * Which device gets which ciphertext. One that stands in the message itself is for the addressed device:
 * a message to the own phone, or one sent again to a device that could not read it.
 */
function addressed(message: BinaryNode, { accounts }: World): { device: Device; enc: BinaryNode }[] {
  const own = getBinaryNodeChild(message, 'enc')
  const entries = own
    ? [{ jid: message.attrs.to, enc: own }]
    : getBinaryNodeChildren(getBinaryNodeChild(message, 'participants'), 'to').map(to => ({
        jid: to.attrs.jid,
        enc: getBinaryNodeChild(to, 'enc'),
      }))
  return entries.flatMap(({ jid, enc }) => {
    const device = accounts.findDevice(jid)
    return device && enc ? [{ device, enc }] : []
  })
}

/** The message as one device gets it. */
function passOn(message: BinaryNode, sender: Device, device: Device, enc: BinaryNode): BinaryNode {
  const { id, to, type, category, recipient } = message.attrs
  const byLid = isLidUser(to)
  const identity = enc.attrs.type === 'pkmsg' ? getBinaryNodeChildren(message, 'device-identity') : []
  return {
    tag: 'message',
    attrs: {
      id,
      from: addressOf(sender, byLid),
      // Own devices learn the chat, others who the sender is by the other address.
      recipient: device.owner === sender.owner ? (recipient ?? to) : undefined,
      [byLid ? 'sender_pn' : 'sender_lid']: byLid ? sender.owner.pn : sender.owner.lid,
      type,
      category,
      notify: sender.owner.name,
      t: now(),
    },
    content: [enc, ...identity],
  }
}

const addressOf = ({ owner, number }: Device, byLid: boolean): string =>
  deviceAddress((byLid && owner.lid) || owner.pn, number)

const now = () => `${Math.floor(Date.now() / 1000)}`
