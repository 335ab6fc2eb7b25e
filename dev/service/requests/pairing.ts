/*
 * Handles pairing by code in two steps. The first request leaves an offer on the phone's account
 * under a random ref and returns that ref. The `companion_finish` request has to bring the same
 * ref, and its node is then added to the offer's `answers`.
 */
import { randomBytes } from 'node:crypto'
import { type BinaryNode, getBinaryNodeChild, USER_SERVER_JID } from '../../../lib/WABinary'
import { AwaitableList } from '../awaitable-list'
import { readBytes } from '../key-bundle'
import { type Handlers, Refusal } from './handler'

/** Pairing by code: the service relays the key exchange between the new device and the phone. */
export const pairingRequests: Handlers = {
  'md/link_code_companion_reg'(request, connection, { accounts }) {
    const registration = getBinaryNodeChild(request, 'link_code_companion_reg')!
    const owner = accounts.find(registration.attrs.jid)
    if (!owner || !connection.offer) throw new Refusal(404, 'item-not-found')

    if (registration.attrs.stage === 'companion_finish') {
      // Without an earlier offer `ref` is undefined, and the check below refuses that just like a
      // wrong ref.
      const { ref, answers } = owner.codeOffer ?? {}
      if (!ref?.equals(readBytes(registration, REF))) throw new Refusal(400, 'bad-request')
      answers?.add(registration)
      return undefined
    }
    const ref = randomBytes(16)
    const withRef = (content: BinaryNode[] = []): BinaryNode => ({
      tag: 'link_code_companion_reg',
      attrs: {},
      content: [...content, { tag: REF, attrs: {}, content: ref }],
    })
    // Replaces any earlier offer on the account, whose ref then no longer matches.
    owner.codeOffer = {
      ...connection.offer,
      ref,
      wrappedKey: readBytes(registration, 'link_code_pairing_wrapped_companion_ephemeral_pub'),
      answers: new AwaitableList(),
      // Keeps hold of this connection, so the phone's keys reach the client that made the offer.
      sendPhoneKeys(content) {
        const attrs = { id: ref.toString('hex'), from: USER_SERVER_JID, type: 'link_code_companion_reg' }
        connection.send({ tag: 'notification', attrs, content: [withRef(content)] })
      },
    }
    return [withRef()]
  },
}

const REF = 'link_code_pairing_ref'
