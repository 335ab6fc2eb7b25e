import type { CurveKeyPair, SignalDataSet, SignalKeyStore } from '../../Types/auth'
import type { Logger } from '../../Types/logger'

/**
 * A one-time pre-key is deleted when a peer has used it. Deleting a missing one means that it was used twice or never
 * generated: the deletion is logged and skipped, and the rest of the write proceeds.
 */
const SKIPPED = 'Skipping deletion of non-existent pre-key'

/** Removes the deletions of missing pre-keys from `data`, in place. */
export async function validateDeletions(data: SignalDataSet, store: SignalKeyStore, logger: Logger): Promise<void> {
  const preKeys = data['pre-key'] ?? {}
  const deleted = Object.keys(preKeys).filter(id => preKeys[id] === null)
  if (!deleted.length) return

  const stored = await store.get('pre-key', deleted)
  for (const id of deleted.filter(id => !stored[id])) {
    logger.warn(`${SKIPPED}: ${id}`)
    delete preKeys[id]
  }
}

/** Filters a pre-key write in a transaction, which may delete only pre-keys that it has read or written itself. */
export function filterPreKeyWrites(
  preKeys: Record<string, CurveKeyPair | null>,
  known: ReadonlyMap<string, unknown>,
  logger: Logger,
): [id: string, preKey: CurveKeyPair | null][] {
  return Object.entries(preKeys).filter(([id, preKey]) => {
    if (preKey || known.get(id)) return true
    logger.warn(`${SKIPPED} in transaction: ${id}`)
    return false
  })
}
