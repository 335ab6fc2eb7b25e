import { LRUCache } from 'lru-cache'
import type { CacheStore } from '../../Types/config'

const DEFAULT_MAX_ENTRIES = 20_000

/** The default LRU cache with a TTL, where the caller supplies none. Values are kept by reference; `null` is cached. */
export function makeTimedCache(options: { seconds: number; maxEntries?: number }): CacheStore {
  const entries = new LRUCache<string, { value: unknown }>({
    ttl: options.seconds * 1000,
    ttlAutopurge: true,
    // Unlike `max`, this preallocates nothing
    maxSize: options.maxEntries ?? DEFAULT_MAX_ENTRIES,
    sizeCalculation: () => 1,
  })
  return {
    get: <T>(key: string) => entries.get(key)?.value as T | undefined,
    set: (key, value) => entries.set(key, { value }),
    del: key => entries.delete(key),
    flushAll: () => entries.clear(),
  }
}
