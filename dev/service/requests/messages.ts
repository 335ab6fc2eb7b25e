/*
 * Acknowledges messages, receipts and calls to the client that sent them and passes them on to the
 * routing functions. A message is checked first, so a refused one is neither acknowledged nor
 * routed.
 */
import { type BinaryNode, getBinaryNodeChildBuffer, isJidStatusBroadcast } from '../../../lib/WABinary'
import type { Account } from '../accounts'
import { routeMessage } from '../route-message'
import { routeCall, routeReceipt } from '../route-receipt'
import { type Handlers, loggedIn, ownAccount, Refusal } from './handler'
import { takeNewsletterMessage } from './newsletters'

const MISSING_TOKEN = 463

export const messageHandlers: Handlers = {
  message(message, connection, state) {
    const sender = loggedIn(connection)
    const { id, to, type } = message.attrs
    const recipient = state.accounts.find(to)
    const newsletter = state.newsletters.get(to)
    // An account may demand its token, a newsletter stores the message, and any other address must
    // be a known group or the status broadcast.
    if (recipient) checkToken(message, recipient)
    else if (newsletter) takeNewsletterMessage(message, ownAccount(connection, state), newsletter)
    else if (!state.groups.get(to) && !isJidStatusBroadcast(to)) throw new Refusal(404, 'item-not-found')

    // `from` is the address the message was sent to. The ack goes out before routing, so it
    // precedes whatever routing sends on this connection.
    connection.send({ tag: 'ack', attrs: { id, from: to, class: 'message', type, t: now() } })
    routeMessage(message, sender, state)
    return undefined
  },

  /** A receipt takes its message off the offline queue, and is forwarded to the message's sender. */
  receipt(receipt, connection, state) {
    const device = loggedIn(connection)
    const { id, to, type } = receipt.attrs
    device.acknowledge(receipt)
    connection.send({ tag: 'ack', attrs: { id, from: to, class: 'receipt', type } })
    routeReceipt(receipt, device, state)
    return undefined
  },

  // An ack ends here: unlike a receipt, it is neither answered nor forwarded.
  ack(ack, connection) {
    loggedIn(connection).acknowledge(ack)
    return undefined
  },

  call(call, connection, state) {
    const { id, to } = call.attrs
    connection.send({ tag: 'ack', attrs: { id, from: to, class: 'call' } })
    routeCall(call, loggedIn(connection), state)
    return undefined
  },
}

function checkToken(message: BinaryNode, recipient: Account): void {
  if (!recipient.requiresToken) return
  const token = getBinaryNodeChildBuffer(message, 'tctoken')
  // A missing token and a wrong one get the same refusal.
  if (!token || !recipient.token.equals(token)) throw new Refusal(MISSING_TOKEN, 'missing token')
}

const now = () => `${Math.floor(Date.now() / 1000)}`
