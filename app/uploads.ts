import type { SocketConfig } from '../lib'

/** Media hosts delete old files, and guests may read an invitation weeks later: a reused upload has to be recent. */
const REUSED_FOR_MS = 60 * 60_000

/**
 * One account's recent uploads, so that a batch's picture is uploaded once. By the wall clock, because the monotonic
 * one, on which timers and `performance.now()` run, stands still while the phone sleeps.
 */
export const makeUploadCache = (): NonNullable<SocketConfig['mediaCache']> => {
  const uploads = new Map<string, { value: unknown; at: number }>()

  return {
    get<T>(key: string) {
      // `abs`, since the clock may have been set back
      for (const [old, { at }] of uploads) if (Math.abs(Date.now() - at) >= REUSED_FOR_MS) uploads.delete(old)
      return uploads.get(key)?.value as T | undefined
    },
    set(key, value) {
      uploads.set(key, { value, at: Date.now() })
    },
  }
}
