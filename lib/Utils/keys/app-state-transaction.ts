import type { TransactionalKeyStore } from '../../Types/auth'

/**
 * Serialises all changes to app-state keys and collections. The lock is separate from the send path's: a resync holds
 * it across round trips, which must not block messages. It leaves the caller's transaction, as a nested one takes no
 * lock.
 */
export const withAppState = <T>(keys: TransactionalKeyStore, work: () => Promise<T>): Promise<T> =>
  keys.outsideTransaction(() => keys.transaction(work, 'app-state'))
