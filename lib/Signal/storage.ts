import type { SignalDataTypeMap, SignalKeyType, TransactionalKeyStore } from '../Types/auth'
import type { Logger } from '../Types/logger'
import type { SignalAuth } from '../Types/signal'
import { deserializeRecord, type SessionRecord, type SignalStorage, serializeRecord } from './Session'

/** Adapts the key store and the credentials to the storage interface of 1:1 sessions. */
export function makeSignalStorage({ creds, keys }: SignalAuth, logger: Logger): SignalStorage {
  return {
    loadSession: async id => readRecord(await readRow(keys, 'session', id)),
    storeSession: (id, record) => keys.set({ session: { [id]: serializeRecord(record) } }),

    loadPreKey: keyId => readRow(keys, 'pre-key', String(keyId)),
    async removePreKey(keyId) {
      // Only log a failure: the session is already stored, so throwing would lose the decrypted message.
      await keys
        .set({ 'pre-key': { [keyId]: null } })
        .catch(err => logger.warn({ err, keyId }, 'failed to remove a used pre-key'))
    },
    // Only the current signed pre-key is kept, so the id is ignored
    loadSignedPreKey: async () => creds.signedPreKey.keyPair,

    async saveIdentity(id, identityKey) {
      try {
        const known = await readRow(keys, 'identity-key', id)
        if (known && Buffer.compare(known, identityKey) === 0) return
        logger.info({ id }, 'identity key changed or new contact, session will be re-established')
        await keys.set({ 'identity-key': { [id]: identityKey } })
      } catch (err) {
        // As in `removePreKey`
        logger.warn({ err, id }, 'failed to save an identity key')
      }
    },
    getOurIdentity: () => creds.signedIdentityKey,
    getOurRegistrationId: () => creds.registrationId,
  }
}

/** A corrupt row counts as absent, so that a new session can replace it. */
export function readRecord(row: Uint8Array | null | undefined): SessionRecord | null {
  if (!row) return null
  try {
    return deserializeRecord(row)
  } catch {
    return null
  }
}

export async function readRow<T extends SignalKeyType>(
  keys: TransactionalKeyStore,
  type: T,
  id: string,
): Promise<SignalDataTypeMap[T] | null | undefined> {
  const rows = await keys.get(type, [id])
  return Object.hasOwn(rows, id) ? rows[id] : undefined
}
