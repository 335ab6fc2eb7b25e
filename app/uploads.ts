import type { SocketConfig } from '../lib'

/** Guests read an invitation weeks later, and the media hosts don't keep a file for ever. */
const REUSED_FOR_MS = 60 * 60_000

/**
 * One account's uploads of the last hour, so that a batch's picture is uploaded once. By the wall clock: the monotonic
 * one, on which timers and `performance.now()` run, stands still while the phone sleeps.
 */
export const makeUploadCache = (): NonNullable<SocketConfig['mediaCache']> => {
  /** Oldest first. */
  const uploads = new Map<string, { value: unknown; at: number }>()
  const isFresh = (at = 0) => Math.abs(Date.now() - at) < REUSED_FOR_MS

  return {
    get<T>(key: string) {
      const upload = uploads.get(key)
      return isFresh(upload?.at) ? (upload?.value as T) : undefined
    },
    set(key, value) {
      uploads.delete(key)
      for (const [old, { at }] of uploads) {
        if (isFresh(at)) break
        uploads.delete(old)
      }
      uploads.set(key, { value, at: Date.now() })
    },
    del: key => uploads.delete(key),
    flushAll: () => uploads.clear(),
  }
}
