import type { LTHashState, SignalKeyStore } from '../../Types/auth'
import type { CollectionName } from '../../Types/chat'
import { ensureLTHashStateVersion, type KeyLookup } from '../../Utils/chat-utils'

export const keyLookupIn =
  (keys: SignalKeyStore): KeyLookup =>
  async id =>
    (await keys.get('app-state-sync-key', [id]))[id]

/** Returns `undefined` for a collection that was never synced. */
export async function storedState(keys: SignalKeyStore, name: CollectionName): Promise<LTHashState | undefined> {
  const { [name]: row } = await keys.get('app-state-sync-version', [name])
  return row ? ensureLTHashStateVersion(row) : undefined
}

export const storeState = (keys: SignalKeyStore, name: CollectionName, state: LTHashState): Promise<void> =>
  keys.set({ 'app-state-sync-version': { [name]: state } })
