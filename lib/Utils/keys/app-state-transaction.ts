import type { TransactionalKeyStore } from '../../Types/auth'

/**
 * Whoever changes app-state keys or collections does it in here, one at a time. The lock is not the relay's: a resync
 * holds it while the service takes its time, and no message must wait for that. Joining the caller's transaction would
 * skip the lock.
 */
export const withAppState = <T>(keys: TransactionalKeyStore, work: () => Promise<T>): Promise<T> =>
  keys.outsideTransaction(() => keys.transaction(work, 'app-state'))
