import type { CurveKeyPair, SignalDataSet, SignalKeyStore } from '../../Types/auth'
import type { Logger } from '../../Types/logger'

/**
 * A one-time pre-key is deleted when a peer has used it. Deleting one that is not there means that something was used
 * twice or never made: it is reported and left out, and the rest of the write goes on.
 */
const SKIPPED = 'Skipping deletion of non-existent pre-key'

/** Takes the deletions of missing pre-keys out of the caller's data before it is written. */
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

/** What a transaction may take over of a write: it deletes only pre-keys that it has read or written itself. */
export function acceptPreKeys(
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
