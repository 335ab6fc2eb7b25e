import {
  type BinaryNode,
  getBinaryNodeChild,
  getBinaryNodeChildBuffer,
  getBinaryNodeChildren,
} from '../../../lib/WABinary'
import type { KeyBundle, PublicPreKey } from '../devices'
import { checkSignedPreKey } from '../signal-store'
import { errorNode, type Handlers, loggedIn } from './handler'

const NOT_FOUND = { code: 404, text: 'item-not-found' }

/** Keys with which others begin to write to a device: the client's own stock, and what it asks for about others. */
export const keyRequests: Handlers = {
  'encrypt/count': (_, connection) => [{ tag: 'count', attrs: { value: `${loggedIn(connection).preKeys.length}` } }],

  'encrypt/registration'(upload, connection) {
    const device = loggedIn(connection)
    const keys = {
      registrationId: readNumber(upload, 'registration'),
      identityKey: readBytes(upload, 'identity'),
      signedPreKey: readSignedPreKey(upload),
    }
    checkSignedPreKey(keys)
    device.keys = keys
    device.preKeys.push(...getBinaryNodeChildren(getBinaryNodeChild(upload, 'list'), 'key').map(readPreKey))
  },

  /** A device without one-time pre-keys has no digest. */
  'encrypt/digest'(_, connection) {
    const { keys, preKeys } = loggedIn(connection)
    return preKeys.length ? [{ tag: 'digest', attrs: {}, content: bundleNodes(keys) }] : undefined
  },

  'encrypt/rotate'(request, connection) {
    const device = loggedIn(connection)
    const keys = { ...device.keys, signedPreKey: readSignedPreKey(getBinaryNodeChild(request, 'rotate')) }
    checkSignedPreKey(keys)
    device.keys = keys
  },

  'encrypt/key'(request, _, { accounts }) {
    const users = getBinaryNodeChildren(getBinaryNodeChild(request, 'key'), 'user').map(({ attrs: { jid } }) => {
      const device = accounts.findDevice(jid)
      const content =
        !device || device.keyError ? [errorNode(device?.keyError ?? NOT_FOUND)] : bundleNodes(device.takeKeyBundle())
      return { tag: 'user', attrs: { jid }, content }
    })
    return [{ tag: 'list', attrs: {}, content: users }]
  },
}

function readBytes(node: BinaryNode | undefined, child: string): Uint8Array {
  const bytes = getBinaryNodeChildBuffer(node, child)
  if (!bytes) throw new Error(`no "${child}" in "${node?.tag}"`)
  return bytes
}

function readNumber(node: BinaryNode | undefined, child: string): number {
  const bytes = readBytes(node, child)
  return Buffer.from(bytes).readUIntBE(0, bytes.length)
}

const readPreKey = (node: BinaryNode | undefined): PublicPreKey => ({
  id: readNumber(node, 'id'),
  key: readBytes(node, 'value'),
})

function readSignedPreKey(parent: BinaryNode | undefined): KeyBundle['signedPreKey'] {
  const node = getBinaryNodeChild(parent, 'skey')
  return { ...readPreKey(node), signature: readBytes(node, 'signature') }
}

function bundleNodes({ registrationId, identityKey, signedPreKey, preKey }: KeyBundle): BinaryNode[] {
  const node = (tag: string, content: BinaryNode['content']) => ({ tag, attrs: {}, content })
  const id = ({ id }: PublicPreKey) => node('id', bigEndian(id, 3))
  return [
    node('registration', bigEndian(registrationId, 4)),
    node('type', Buffer.of(5)),
    node('identity', identityKey),
    node('skey', [id(signedPreKey), node('value', signedPreKey.key), node('signature', signedPreKey.signature)]),
    ...(preKey ? [node('key', [id(preKey), node('value', preKey.key)])] : []),
  ]
}

function bigEndian(number: number, length: number): Buffer {
  const bytes = Buffer.alloc(length)
  bytes.writeUIntBE(number, 0, length)
  return bytes
}
