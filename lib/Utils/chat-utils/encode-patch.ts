/*
 * Builds a patch with a single mutation that the decoding functions can verify. The change is
 * encrypted and its MACs are mixed into a copy of the state, then the patch is signed. The order
 * is fixed: the patch MAC covers the snapshot MAC, which covers the new hash. The `state` passed
 * in is not changed.
 */
import { proto } from '../../../ZIZidur'
import type { LTHashState } from '../../Types/auth'
import type { AppPatch } from '../../Types/chat'
import { aesEncrypt, hmacSign } from '../common/crypto'
import { mutationKeys, requireAppStateLabels } from '../keys/app-state-primitives'
import { missingKey, required } from './errors'
import { makeLtHashGenerator } from './hash-state'
import type { KeyLookup } from './key-lookup'
import { generateMac, generatePatchMac, generateSnapshotMac } from './macs'

/** Encrypts one change. The returned state is valid only once the service has accepted the patch. */
export async function encodeSyncdPatch(
  { type: name, index, syncAction, apiVersion, operation }: AppPatch,
  myAppStateKeyId: string,
  state: LTHashState,
  getKey: KeyLookup,
): Promise<{ patch: proto.SyncdPatch; state: LTHashState }> {
  requireAppStateLabels()
  // An empty id counts as a missing key, without asking `getKey`.
  const key = myAppStateKeyId ? await getKey(myAppStateKeyId) : undefined
  if (!key) throw missingKey(`myAppStateKey ("${myAppStateKeyId}") not present`)
  const keys = mutationKeys(required(key.keyData, 'key data'))
  const keyId = { id: Buffer.from(myAppStateKeyId, 'base64') }

  // The same bytes are encrypted and signed, since decoding checks the index MAC against the
  // decrypted index.
  const indexBytes = Buffer.from(JSON.stringify(index))
  const plain = proto.SyncActionData.fromObject({
    index: indexBytes,
    value: syncAction,
    padding: Buffer.alloc(0),
    version: apiVersion,
  })
  const encrypted = aesEncrypt(proto.SyncActionData.encode(plain).finish(), keys.valueEncryptionKey)
  const valueMac = generateMac(operation, encrypted, keyId.id, keys.valueMacKey)
  const indexMac = hmacSign(indexBytes, keys.indexKey)
  const record = { index: { blob: indexMac }, value: { blob: Buffer.concat([encrypted, valueMac]) }, keyId }

  const generator = makeLtHashGenerator(state)
  generator.mix({ indexMac, valueMac, operation })
  // From version 4 this gives 5, and both MACs below are computed with 5 and the new hash.
  const next = { version: state.version + 1, ...generator.finish() }
  const snapshotMac = generateSnapshotMac(next.hash, next.version, name, keys.snapshotMacKey)
  const patchMac = generatePatchMac(snapshotMac, [valueMac], next.version, name, keys.patchMacKey)
  return { patch: { patchMac, snapshotMac, keyId, mutations: [{ operation, record }] }, state: next }
}
