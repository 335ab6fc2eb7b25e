import type { AuthenticationCreds, SignalDataTypeMap, SignalKeyType, TransactionalKeyStore } from '../Types/auth'
import type { Logger } from '../Types/logger'
import { deserializeRecord, type SessionRecord, type SignalStorage, serializeRecord } from './Session'

export interface SignalAuth {
  creds: AuthenticationCreds
  keys: TransactionalKeyStore
}

/** The rows of the key store and the credentials, as the 1:1 sessions use them. */
export function makeSignalStorage({ creds, keys }: SignalAuth, logger: Logger): SignalStorage {
  return {
    loadSession: async id => readRecord(await readRow(keys, 'session', id)),
    storeSession: (id, record) => keys.set({ session: { [id]: serializeRecord(record) } }),

    loadPreKey: keyId => readRow(keys, 'pre-key', String(keyId)),
    async removePreKey(keyId) {
      // The message that used the key is read by now, and its session stored: it must not be lost for this.
      await keys
        .set({ 'pre-key': { [keyId]: null } })
        .catch(err => logger.warn({ err, keyId }, 'failed to remove a used pre-key'))
    },
    // There is only one at a time
    loadSignedPreKey: async () => creds.signedPreKey.keyPair,

    getOurIdentity: () => creds.signedIdentityKey,
    getOurRegistrationId: () => creds.registrationId,
  }
}

/**
 * The same for a message that may begin a session. No peer is refused for its identity; a new one is noted after the
 * session in which the peer has proved it, never before.
 */
export function withIdentities(storage: SignalStorage, keys: TransactionalKeyStore, logger: Logger): SignalStorage {
  async function noteIdentity(id: string, identityKey: Uint8Array): Promise<void> {
    const known = await readRow(keys, 'identity-key', id)
    if (known && Buffer.compare(known, identityKey) === 0) return
    logger.info({ id }, 'identity key changed or new contact, session will be re-established')
    await keys.set({ 'identity-key': { [id]: identityKey } })
  }
  return {
    ...storage,
    async storeSession(id, record) {
      await storage.storeSession(id, record)
      // As with a used pre-key, the message must not be lost for this
      if (!record.open) return
      await noteIdentity(id, record.open.identityKey).catch(err =>
        logger.warn({ err, id }, 'failed to note an identity'),
      )
    },
  }
}

/** A row that can't be read counts as none: nothing would ever make it readable again. */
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
