import { type BinaryNode, getBinaryNodeChild } from '../../lib/WABinary'
import type { KeyBundle, Received } from './devices'
import { bundleNodes, readBytes, readNumber, readPreKey, readSignedPreKey } from './key-bundle'

export interface RetryOptions {
  /** How often the device has asked for this message, this time included. */
  count?: number
  /** Whether the author gets keys for a new session along with that. */
  withKeys?: boolean
}

/** What a device sends to the author of a message that it could not read. */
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

/** The keys that came with such a receipt, if any. */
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
