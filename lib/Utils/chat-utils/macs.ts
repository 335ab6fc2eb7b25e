import { proto } from '../../../ZIZidur'
import { hmacSign } from '../common/crypto'
import { required } from './errors'

export type Operation = proto.SyncdMutation.SyncdOperation | null | undefined

const VALUE_MAC_LENGTH = 32

/** A record's value is the IV, the ciphertext and the value MAC. */
export function splitValue(record: proto.SyncdRecord | null | undefined) {
  const blob = required(record?.value?.blob, 'value')
  return { encrypted: blob.subarray(0, -VALUE_MAC_LENGTH), valueMac: blob.subarray(-VALUE_MAC_LENGTH) }
}

/** The value MAC. It binds the encrypted value to its operation and key id. */
export function generateMac(operation: Operation, encrypted: Uint8Array, keyId: Uint8Array, key: Uint8Array): Buffer {
  const head = Buffer.from([operation === proto.SyncdMutation.SyncdOperation.SET ? 1 : 2, ...keyId])
  const trailer = to64BitNetworkOrder(head.length % 256)
  return hmacSign(Buffer.concat([head, encrypted, trailer]), key, 'sha512').subarray(0, VALUE_MAC_LENGTH)
}

export const generateSnapshotMac = (hash: Uint8Array, version: number, name: string, key: Uint8Array): Buffer =>
  hmacSign(Buffer.concat([hash, to64BitNetworkOrder(version), Buffer.from(name)]), key)

export const generatePatchMac = (
  snapshotMac: Uint8Array,
  valueMacs: Uint8Array[],
  version: number,
  name: string,
  key: Uint8Array,
): Buffer => hmacSign(Buffer.concat([snapshotMac, ...valueMacs, to64BitNetworkOrder(version), Buffer.from(name)]), key)

/** Throws for a number beyond 32 bits. */
function to64BitNetworkOrder(value: number): Buffer {
  const bytes = Buffer.alloc(8)
  bytes.writeUInt32BE(value, 4)
  return bytes
}
