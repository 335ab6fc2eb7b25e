import { AsyncLocalStorage } from 'node:async_hooks'
import { DEFAULT_CACHE_TTLS } from '../../Defaults/constants'
import type {
  SignalDataSet,
  SignalDataTypeMap,
  SignalKeyStore,
  SignalKeyType,
  TransactionalKeyStore,
  TransactionOptions,
} from '../../Types/auth'
import type { CacheStore } from '../../Types/config'
import type { Logger } from '../../Types/logger'
import { makeKeyedMutex, makeMultiKeyMutex, makeMutex } from '../common/make-mutex'
import { makeTimedCache } from '../common/timed-cache'
import { pause, settleAll } from '../common/waiting'
import { filterPreKeyWrites, validateDeletions } from './pre-key-manager'

type Value = SignalDataTypeMap[SignalKeyType] | null
type Entries = Map<string, Value>
type EntriesByType = Map<SignalKeyType, Entries>

interface Transaction {
  /** The store that it belongs to. */
  owner: symbol
  /** Everything read or written, so that the work sees its own writes and reads each entry once. */
  cache: EntriesByType
  /** Everything written, for the commit. */
  mutations: EntriesByType
  storeReads: number
  /** Set when the work has finished; settles when the commit does. */
  closed?: Promise<unknown>
}

/**
 * The calling task's transaction. One instance serves all stores: each AsyncLocalStorage slows down every promise for
 * the life of the process, and every new socket brings a store.
 */
const context = new AsyncLocalStorage<Transaction | undefined>()

/** These types bypass transactions: with writes deferred to a commit, a ratchet could run twice from the same state. */
const NON_TRANSACTIONAL_TYPES: ReadonlySet<string> = new Set<SignalKeyType>([
  'session',
  'sender-key',
  'identity-key',
  'lid-mapping',
])

const storeErrors = new WeakSet<object>()

/** Whether the key store itself has failed, as when the storage is full: then the same work may succeed later. */
export const isStoreError = (error: unknown): boolean => storeErrors.has(error as object)

async function markErrors<T>(access: Promise<T>): Promise<T> {
  try {
    return await access
  } catch (error) {
    // A program's own store may reject with any value
    const marked = typeof error === 'object' && error ? error : new Error(`${error}`)
    storeErrors.add(marked)
    throw marked
  }
}

/** Adds transactions to a key store. Once `ended` is aborted, a failed commit is not retried. */
export function addTransactionCapability(
  baseStore: SignalKeyStore,
  logger: Logger,
  options: TransactionOptions,
  ended?: AbortSignal,
): TransactionalKeyStore {
  const store: SignalKeyStore = {
    get: (type, ids) => markErrors(baseStore.get(type, ids)),
    set: data => markErrors(baseStore.set(data)),
  }
  const owner = Symbol('key store')
  const transactionLocks = makeKeyedMutex()
  const readLocks = makeKeyedMutex()
  const writeLocks = makeMultiKeyMutex()
  const place = placeOf(baseStore)

  async function readInTransaction(transaction: Transaction, type: SignalKeyType, ids: string[]): Promise<Entries> {
    const cached = entriesOf(transaction.cache, type)
    if (ids.every(id => cached.has(id))) return cached

    await readLocks.mutex(type, async () => {
      const missing = ids.filter(id => !cached.has(id))
      if (!missing.length) return
      transaction.storeReads++
      logger.trace({ type, count: missing.length }, 'fetching missing keys in transaction')
      const found: Record<string, Value | undefined> = await store.get(type, missing)
      for (const [id, value] of Object.entries(found)) {
        // The work may have written the entry while the store was reading it.
        if (value !== undefined && !cached.has(id)) cached.set(id, value)
      }
    })
    return cached
  }

  function stageWrites(transaction: Transaction, data: SignalDataSet): void {
    logger.trace({ types: Object.keys(data) }, 'caching in transaction')
    for (const type of typesOf(data)) {
      const cached = entriesOf(transaction.cache, type)
      const mutations = entriesOf(transaction.mutations, type)
      const entries =
        type === 'pre-key'
          ? filterPreKeyWrites(data[type] ?? {}, cached, logger)
          : Object.entries<Value>(data[type] ?? {})
      for (const [id, value] of entries) {
        cached.set(id, value)
        mutations.set(id, value)
      }
    }
  }

  async function writeEachType(data: SignalDataSet): Promise<void> {
    const writes = typesOf(data).map(type =>
      writeLocks.mutex([type], async () => {
        const ofType: SignalDataSet = { [type]: data[type] }
        if (type === 'pre-key') await validateDeletions(ofType, store, logger)
        await store.set(ofType)
      }),
    )
    await settleAll(writes)
  }

  /** Locked by row, not by type: one guest's session does not wait for the writes of a thousand others. */
  function writeRows(data: SignalDataSet): Promise<void> {
    const rows = typesOf(data).flatMap(type => Object.keys(data[type] ?? {}).map(id => `${type} ${id}`))
    return writeLocks.mutex(rows, async () => store.set(data))
  }

  async function commit({ mutations, storeReads }: Transaction): Promise<void> {
    if (!mutations.size) return logger.trace('no mutations in transaction')

    logger.trace('committing transaction')
    const data = toDataSet(mutations)
    for (let retriesLeft = Math.max(1, options.maxCommitRetries || 1) - 1; ; retriesLeft--) {
      try {
        await writeLocks.mutex(typesOf(data), () => store.set(data))
        return logger.trace({ mutationCount: mutations.size, storeReads }, 'committed transaction')
      } catch (error) {
        logger.warn(`failed to commit mutations, retries left=${retriesLeft}`)
        if (retriesLeft <= 0 || !(await pause(options.delayBetweenTriesMs ?? 0, ended))) throw error
      }
    }
  }

  async function runTransaction<T>(work: () => Promise<T>): Promise<T> {
    const transaction: Transaction = { owner, cache: new Map(), mutations: new Map(), storeReads: 0 }
    logger.trace('entering transaction')
    try {
      const result = await context.run(transaction, work)
      const committed = commit(transaction)
      transaction.closed = committed.catch(() => {})
      await committed
      logger.trace({ dbQueries: transaction.storeReads }, 'transaction completed')
      return result
    } catch (error) {
      transaction.closed ??= Promise.resolve()
      logger.error({ err: error }, 'transaction failed, rolling back')
      throw error
    }
  }

  /**
   * The calling task's transaction, while it is open. A task that it started and did not await may outlive it. Such a
   * task runs outside the transaction, but after the commit, whose older values would overwrite its own.
   */
  const currentTransaction = (): Transaction | undefined => {
    const transaction = ownTransaction()
    return transaction?.closed ? undefined : transaction
  }
  const commitOfClosedTransaction = () => ownTransaction()?.closed
  const ownTransaction = () => {
    const transaction = context.getStore()
    return transaction?.owner === owner ? transaction : undefined
  }

  return {
    place,

    async get<T extends SignalKeyType>(type: T, ids: string[]) {
      const transaction = currentTransaction()
      if (!transaction || NON_TRANSACTIONAL_TYPES.has(type)) {
        await commitOfClosedTransaction()
        return store.get(type, ids)
      }
      const entries = await readInTransaction(transaction, type, ids)
      const result: Record<string, SignalDataTypeMap[T]> = Object.create(null)
      for (const id of ids) {
        const value = entries.get(id)
        if (value != null) result[id] = value as SignalDataTypeMap[T]
      }
      return result
    },

    async set(data) {
      const [nonTransactional, others] = splitByTransactional(data)
      const transaction = currentTransaction()
      if (transaction && others) stageWrites(transaction, others)
      await commitOfClosedTransaction()
      await settleAll([
        nonTransactional && writeRows(nonTransactional),
        !transaction && others && writeEachType(others),
      ])
    },

    async transaction(work, key) {
      if (currentTransaction()) {
        logger.trace('reusing existing transaction context')
        return work()
      }
      await commitOfClosedTransaction()
      return transactionLocks.mutex(key, () => runTransaction(work))
    },

    isInTransaction: () => currentTransaction() !== undefined,
    withRowLock: (type, id, work) => rowLocks.mutex(JSON.stringify([place, type, id]), work),
    outsideTransaction: work => context.run(undefined, work),
  }
}

const rowLocks = makeKeyedMutex()
const namesOfStores = new WeakMap<SignalKeyStore, string>()
let unnamedStores = 0

/** The namespace of a store's row locks. A store without a `place` gets a unique one. */
function placeOf(store: SignalKeyStore): string {
  if (store.place) return store.place
  const name = namesOfStores.get(store) ?? `unnamed store ${++unnamedStores}`
  namesOfStores.set(store, name)
  return name
}

const typesOf = (data: SignalDataSet) => Object.keys(data) as SignalKeyType[]

function entriesOf(byType: EntriesByType, type: SignalKeyType): Entries {
  const entries: Entries = byType.get(type) ?? new Map()
  byType.set(type, entries)
  return entries
}

/** Ids are untrusted: in an object with a prototype, "__proto__" would be lost. */
function toDataSet(byType: EntriesByType): SignalDataSet {
  const data: Record<string, Record<string, Value>> = {}
  for (const [type, entries] of byType) {
    const ofType: Record<string, Value> = Object.create(null)
    for (const [id, value] of entries) ofType[id] = value
    data[type] = ofType
  }
  return data as SignalDataSet
}

function splitByTransactional(
  data: SignalDataSet,
): [nonTransactional: SignalDataSet | undefined, others: SignalDataSet | undefined] {
  const pick = (isNonTransactional: boolean): SignalDataSet | undefined => {
    const types = typesOf(data).filter(type => NON_TRANSACTIONAL_TYPES.has(type) === isNonTransactional)
    return types.length ? Object.fromEntries(types.map(type => [type, data[type]])) : undefined
  }
  return [pick(true), pick(false)]
}

/** A write-through cache in front of a slow store that nobody else writes to. */
export function makeCacheableSignalKeyStore(
  store: SignalKeyStore,
  logger?: Logger,
  cache: CacheStore = makeTimedCache({ seconds: DEFAULT_CACHE_TTLS.SIGNAL_STORE }),
): SignalKeyStore {
  const { mutex } = makeMutex()
  const keyOf = (type: string, id: string) => `${type}.${id}`

  return {
    place: store.place,

    get: <T extends SignalKeyType>(type: T, ids: string[]) =>
      mutex(async () => {
        const result: Record<string, SignalDataTypeMap[T] | null> = Object.create(null)
        const missing: string[] = []
        for (const id of ids) {
          const cached = await cache.get<SignalDataTypeMap[T] | null>(keyOf(type, id))
          if (cached === undefined) missing.push(id)
          else result[id] = cached
        }
        if (!missing.length) return result

        logger?.trace({ items: missing.length }, 'loading from store')
        const found = await store.get(type, missing)
        for (const id of missing) {
          const value = found[id]
          if (!value) continue
          result[id] = value
          await cache.set(keyOf(type, id), value)
        }
        return result
      }),

    set: data =>
      mutex(async () => {
        const entries = typesOf(data).flatMap(type =>
          Object.entries<Value>(data[type] ?? {}).map(([id, value]) => ({ key: keyOf(type, id), value })),
        )
        // A write that fails may have stored a part: the next read asks the store
        for (const { key } of entries) await cache.del(key)
        await store.set(data)
        for (const { key, value } of entries) await cache.set(key, value)
        logger?.trace({ keys: entries.length }, 'updated cache')
      }),

    // Under the mutex, or a read in flight would put back what was cleared.
    clear: () =>
      mutex(async () => {
        await cache.flushAll()
        await store.clear?.()
      }),
  }
}
