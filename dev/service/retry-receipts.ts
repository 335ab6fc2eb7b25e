import { type BinaryNode, getBinaryNodeChild } from '../../lib/WABinary'
import type { KeyBundle, Received } from './devices'
import { bundleNodes, readBytes, readNumber, readPreKey, readSignedPreKey } from './key-bundle'

export interface RetryOptions {
  /** The retry count, starting at 1. */
  count?: number
  /** Whether to include a key bundle for a new session. */
  withKeys?: boolean
}

/** The retry receipt for a message that a device failed to decrypt. */
export function retryReceipt(
  { id, from, group }: Received,
  bundle: KeyBundle,
  { count = 1, withKeys = false }: RetryOptions,
): BinaryNode {
  const [registration, ...keys] = bundleNodes(bundle)
  return {
    tag: 'receipt',
    attrs: { id, type: 'retry', to: group ?? from, participant: group && from },
    content: [
      { tag: 'retry', attrs: { count: `${count}`, id, t: `${Math.floor(Date.now() / 1000)}`, v: '1' } },
      registration!,
      ...(withKeys ? [{ tag: 'keys', attrs: {}, content: keys }] : []),
    ],
  }
}

/** The key bundle in a retry receipt, if any. */
export function keysIn(receipt: BinaryNode): KeyBundle | undefined {
  const keys = getBinaryNodeChild(receipt, 'keys')
  if (!keys) return undefined
  return {
    registrationId: readNumber(receipt, 'registration'),
    identityKey: readBytes(keys, 'identity'),
    signedPreKey: readSignedPreKey(keys),
    preKey: readPreKey(getBinaryNodeChild(keys, 'key')),
  }
}
