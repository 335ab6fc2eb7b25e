import type { proto } from '../../../ZIZidur'
import { toBase64 } from '../common/base64'
import { type MutationKeys, mutationKeys } from '../keys/app-state-primitives'
import { missingKey, required } from './errors'

/** Finds an app-state sync key by its id in base64. */
export type KeyLookup = (keyId: string) => Promise<proto.Message.AppStateSyncKeyData | null | undefined>

export const keyIdOf = (holder: { keyId?: proto.KeyId | null }): Uint8Array => required(holder.keyId?.id, 'key id')

/** Looks up an app-state sync key and expands it. If it is missing, rejects with `about` in the error's data. */
export async function keysToDecode(
  what: 'mutation' | 'patch',
  keyId: Uint8Array,
  getKey: KeyLookup,
  about?: object,
): Promise<MutationKeys> {
  const id = toBase64(keyId)
  const key = await getKey(id)
  if (!key) throw missingKey(`failed to find key "${id}" to decode ${what}`, about)
  return mutationKeys(required(key.keyData, 'key data'))
}
