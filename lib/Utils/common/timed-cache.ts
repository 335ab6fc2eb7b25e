import { LRUCache } from 'lru-cache'
import type { CacheStore } from '../../Types/config'

/** The engine's own cache where the caller brings none. Values are kept by reference; null is a value. */
export function makeTimedCache(options: { seconds: number; maxEntries?: number }): CacheStore {
  const entries = new LRUCache<string, { value: unknown }>({
    ttl: options.seconds * 1000,
    ttlAutopurge: true,
    ...(options.maxEntries && { max: options.maxEntries }),
  })
  return {
    get: <T>(key: string) => entries.get(key)?.value as T | undefined,
    set: (key, value) => entries.set(key, { value }),
    del: key => entries.delete(key),
    flushAll: () => entries.clear(),
  }
}
