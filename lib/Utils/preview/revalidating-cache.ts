import { LRUCache } from 'lru-cache'
import { delayCancellable } from '../common/timing'

const COMPLETE_TTL_MS = 10 * 60_000
/** A failure expires after this many times as long as it took. */
const FAILURE_TTL_FACTOR = 20

interface Entry<T> {
  /** Pending only during the first load: a revalidation leaves the stale result here until it has a better one. */
  result: Promise<T>
  /** `Infinity` while it loads, and for a complete result. */
  staleAt: number
}

interface CacheOptions<T> {
  /** An incomplete result counts as a failure, but replaces one. */
  isComplete?: (result: T) => boolean
  /** No load takes longer, unless Android stops the process meanwhile. */
  maxLoadMs: number
  /** How long the caller that revalidates waits before it is served the stale result too. */
  maxRevalidationWaitMs?: number
}

export interface RevalidatingCache<T> {
  /** `schedule` may delay the load until there is capacity for it. Cached results don't wait for that. */
  get(key: string, load: () => Promise<T>, schedule?: (load: () => Promise<T>) => Promise<T>): Promise<T>
}

/**
 * A stale-while-revalidate cache with coalesced loads. A complete result is served until it expires. A failure, which
 * may be transient, turns stale after as long as it took: one caller revalidates it, and the others are served the
 * stale result meanwhile.
 */
export function makeRevalidatingCache<T>({
  isComplete = () => true,
  maxLoadMs,
  maxRevalidationWaitMs,
}: CacheOptions<T>): RevalidatingCache<T> {
  const entries = new LRUCache<string, Entry<T>>({ max: 64, ttl: COMPLETE_TTL_MS })
  const isStale = (entry: Entry<T>) => performance.now() >= entry.staleAt

  function revalidate(key: string, load: () => Promise<T>): Promise<T> {
    const last = entries.get(key)
    // Another caller may have loaded it while this one was scheduled
    if (last && !isStale(last)) return last.result

    const startedAt = performance.now()
    const loaded = load()
    // A failed revalidation keeps the stale result
    const fresh = last
      ? loaded.then(
          result => (result || isComplete(result) ? result : last.result),
          () => last.result,
        )
      : loaded
    const entry = { result: last?.result ?? fresh, staleAt: Number.POSITIVE_INFINITY }
    entries.set(key, entry)
    const settle = (isFailure: boolean) => {
      entry.result = fresh
      if (!isFailure) return
      const now = performance.now()
      const tookMs = Math.min(now - startedAt, maxLoadMs)
      entry.staleAt = now + tookMs
      // A TTL of 0 would never expire
      entries.set(key, entry, { ttl: FAILURE_TTL_FACTOR * tookMs || 1 })
    }
    fresh.then(
      result => settle(!isComplete(result)),
      () => settle(true),
    )
    return fresh
  }

  return {
    get(key, load, schedule = run => run()) {
      const cached = entries.get(key)
      if (cached && !isStale(cached)) return cached.result
      const fresh = schedule(() => revalidate(key, load))
      if (!cached || !maxRevalidationWaitMs) return fresh
      const { delay, cancel } = delayCancellable(maxRevalidationWaitMs)
      return Promise.race([fresh, delay.then(() => cached.result)]).finally(cancel)
    },
  }
}
