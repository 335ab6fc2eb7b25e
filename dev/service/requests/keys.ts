/*
 * Stores the keys a device uploads and hands out key bundles to others. The registration id,
 * identity key and signed pre-key are replaced together as `keys`, while one-time pre-keys collect
 * in the separate list `preKeys`.
 */
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../../lib/WABinary'
import { bundleNodes, readBytes, readNumber, readPreKey, readSignedPreKey } from '../key-bundle'
import { checkSignedPreKey } from '../signal-store'
import { errorNode, type Handlers, loggedIn } from './handler'

const NOT_FOUND = { code: 404, text: 'item-not-found' }

/** The client's own pre-keys (count, upload, digest, rotation), and fetching the key bundles of other devices. */
export const keyRequests: Handlers = {
  'encrypt/count': (_, connection) => [{ tag: 'count', attrs: { value: `${loggedIn(connection).preKeys.length}` } }],

  'encrypt/registration'(upload, connection) {
    const device = loggedIn(connection)
    const keys = {
      registrationId: readNumber(upload, 'registration'),
      identityKey: readBytes(upload, 'identity'),
      signedPreKey: readSignedPreKey(upload),
    }
    // The result is not used, so the check can stop the upload only by throwing. It comes before
    // the assignment so that the device then keeps its old keys.
    checkSignedPreKey(keys)
    device.keys = keys
    // Added to the pre-keys already there, not put in their place.
    device.preKeys.push(...getBinaryNodeChildren(getBinaryNodeChild(upload, 'list'), 'key').map(readPreKey))
  },

  /** A device without one-time pre-keys has no digest. */
  'encrypt/digest'(_, connection) {
    const { keys, preKeys } = loggedIn(connection)
    return preKeys.length ? [{ tag: 'digest', attrs: {}, content: bundleNodes(keys) }] : undefined
  },

  'encrypt/rotate'(request, connection) {
    const device = loggedIn(connection)
    // Only the signed pre-key is new; the registration id and identity key carry over.
    const keys = { ...device.keys, signedPreKey: readSignedPreKey(getBinaryNodeChild(request, 'rotate')) }
    checkSignedPreKey(keys)
    device.keys = keys
  },

  'encrypt/key'(request, _, { accounts }) {
    const users = getBinaryNodeChildren(getBinaryNodeChild(request, 'key'), 'user').map(({ attrs: { jid } }) => {
      // A failure is reported inside that user's node, so the other users still get their bundles.
      const device = accounts.findDevice(jid)
      const content =
        !device || device.keyError ? [errorNode(device?.keyError ?? NOT_FOUND)] : bundleNodes(device.takeKeyBundle())
      return { tag: 'user', attrs: { jid }, content }
    })
    return [{ tag: 'list', attrs: {}, content: users }]
  },
}
