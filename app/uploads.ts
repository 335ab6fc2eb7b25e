import type { SocketConfig } from '../lib'

/** Media hosts delete old files, and guests may read an invitation weeks later: a reused upload has to be recent. */
const REUSED_FOR_MS = 60 * 60_000

type UploadCache = NonNullable<SocketConfig['mediaCache']>

/** The account's recent uploads, so that a batch's picture is uploaded once. */
export const makeUploads = () => {
  let cache = makeUploadCache()
  return {
    /** Taken anew for each attempt to send, so that an upload that `clear` finds under way is not reused. */
    get cache(): UploadCache {
      return cache
    },
    clear(): void {
      cache = makeUploadCache()
    },
  }
}

export type Uploads = ReturnType<typeof makeUploads>

/** By the wall clock: the monotonic one, on which `performance.now()` and timers run, stops while the phone sleeps. */
const makeUploadCache = (): UploadCache => {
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
