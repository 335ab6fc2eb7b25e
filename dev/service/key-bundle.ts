/*
 * Converts key bundles to stanza nodes and reads prekeys back from such nodes. Numbers travel as
 * big-endian bytes of a fixed width. The readers all go through `readBytes`, which turns absent
 * content into an error, so a caller gets complete values or an exception.
 */
import { type BinaryNode, getBinaryNodeChild, getBinaryNodeChildBuffer } from '../../lib/WABinary'
import type { KeyBundle, PublicPreKey } from './devices'

/** A key bundle as stanza nodes, as in key fetches, digests and retry receipts. */
export function bundleNodes({ registrationId, identityKey, signedPreKey, preKey }: KeyBundle): BinaryNode[] {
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

/**
 * Throws a RangeError when the number does not fit: three bytes hold at most 16777215. As an
 * example, 258 in three bytes becomes 00 01 02.
 */
function bigEndian(number: number, length: number): Buffer {
  const bytes = Buffer.alloc(length)
  bytes.writeUIntBE(number, 0, length)
  return bytes
}

export function readBytes(node: BinaryNode | undefined, child: string): Uint8Array {
  const bytes = getBinaryNodeChildBuffer(node, child)
  if (!bytes) throw new Error(`no "${child}" in "${node?.tag}"`)
  return bytes
}

/**
 * Takes the width from the content, so 00 01 02 reads as 258. `readUIntBE` throws unless there are
 * one to six bytes.
 */
export function readNumber(node: BinaryNode | undefined, child: string): number {
  const bytes = readBytes(node, child)
  return Buffer.from(bytes).readUIntBE(0, bytes.length)
}

export const readPreKey = (node: BinaryNode | undefined): PublicPreKey => ({
  id: readNumber(node, 'id'),
  key: readBytes(node, 'value'),
})

export function readSignedPreKey(parent: BinaryNode | undefined): KeyBundle['signedPreKey'] {
  const node = getBinaryNodeChild(parent, 'skey')
  return { ...readPreKey(node), signature: readBytes(node, 'signature') }
}
