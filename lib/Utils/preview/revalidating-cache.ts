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
  /** An incomplete result turns stale like a failure. It still replaces the stale result, unless it is `undefined`. */
  isComplete?: (result: T) => boolean
  /**
   * Caps the measured load time, which decides how long a failure is kept: if Android has stopped the process
   * meanwhile, it is far too long. Not a timeout.
   */
  maxMeasuredMs: number
  /**
   * How long the caller that starts a load waits before it is served the stale result, or a partial one. By default it
   * awaits the load.
   */
  maxWaitMs?: number
}

/** Calls `onPartial` with a result to serve if the rest of the load takes longer than `maxWaitMs`. */
type Load<T> = (onPartial: (partial: T) => void) => Promise<T>

interface RevalidatingCache<T> {
  /** `schedule` may delay the load until there is capacity for it. Cached results don't wait for that. */
  get(key: string, load: Load<T>, schedule?: (run: () => Promise<T>) => Promise<T>): Promise<T>
  /** True if the next `get` revalidates. */
  isStale(key: string): boolean
}

/**
 * A stale-while-revalidate cache with coalesced loads. A complete result is served until it expires. A failure, which
 * may be transient, turns stale after as long as it took: one caller revalidates it, and the others are served the
 * stale result meanwhile.
 */
export function makeRevalidatingCache<T>({
  isComplete = () => true,
  maxMeasuredMs,
  maxWaitMs,
}: CacheOptions<T>): RevalidatingCache<T> {
  const entries = new LRUCache<string, Entry<T>>({ max: 64, ttl: COMPLETE_TTL_MS })
  const isStale = (entry: Entry<T>) => performance.now() >= entry.staleAt

  function revalidate(key: string, load: Load<T>): Promise<T> {
    const last = entries.get(key)
    // Another caller may have loaded it while this one was scheduled
    if (last && !isStale(last)) return last.result

    const startedAt = performance.now()
    let servePartial = (_: T) => {}
    const partial = new Promise<T>(resolve => {
      servePartial = resolve
    })
    const loaded = load(result => {
      if (maxWaitMs) setTimeout(servePartial, maxWaitMs, result)
    })
    // A failed revalidation keeps the stale result
    const fresh = last
      ? loaded.then(
          result => (result || isComplete(result) ? result : last.result),
          () => last.result,
        )
      : loaded
    const served = Promise.race([fresh, partial])
    const entry = { result: last?.result ?? served, staleAt: Number.POSITIVE_INFINITY }
    entries.set(key, entry)
    const settle = (isFailure: boolean) => {
      entry.result = fresh
      if (!isFailure) return
      const now = performance.now()
      const tookMs = Math.min(now - startedAt, maxMeasuredMs)
      entry.staleAt = now + tookMs
      // A TTL of 0 would never expire
      entries.set(key, entry, { ttl: FAILURE_TTL_FACTOR * tookMs || 1 })
    }
    fresh.then(
      result => settle(!isComplete(result)),
      () => settle(true),
    )
    return served
  }

  return {
    get(key, load, schedule = run => run()) {
      const cached = entries.get(key)
      if (cached && !isStale(cached)) return cached.result
      const fresh = schedule(() => revalidate(key, load))
      if (!cached || !maxWaitMs) return fresh
      const { delay, cancel } = delayCancellable(maxWaitMs)
      return Promise.race([fresh, delay.then(() => cached.result)]).finally(cancel)
    },
    isStale(key) {
      const cached = entries.get(key)
      return !!cached && isStale(cached)
    },
  }
}
