/** The slowest supported uplink: 100 kbit/s, less TCP and TLS overhead. */
const SLOWEST_BYTES_PER_MS = 10
/** The maximum size of the kernel's send buffer. It accepts writes at once, and doesn't report when they have left. */
const SEND_BUFFER_BYTES = 4 * 1024 * 1024

/** How long this many bytes may take to drain after the kernel has accepted the last of them. */
export const drainTimeMs = (bytes: number): number => Math.min(bytes, SEND_BUFFER_BYTES) / SLOWEST_BYTES_PER_MS

/** An upload that takes longer than this shows that the link is saturated. */
const QUICK_MS = 5000

/**
 * Congestion window for the uploads of one socket. In parallel they fill a slow link's queue until the chat
 * connection's keep-alive times out, and none arrives sooner. So they start one at a time, and overlap while they are
 * quick.
 */
export function makeUplink() {
  const waiting: { size: number; start: () => void }[] = []
  let inFlight = 0
  let window = 0

  function admit(): void {
    while (waiting[0] && (inFlight === 0 || inFlight + waiting[0].size <= window)) {
      const { size, start } = waiting.shift()!
      inFlight += size
      start()
    }
    // The next batch may be on another network
    if (inFlight === 0) window = 0
  }

  return {
    bytesInFlight: (): number => inFlight,

    /** Runs an upload when the window has room for its size. */
    async run<T>(size: number, upload: () => Promise<T>): Promise<T> {
      await new Promise<void>(start => {
        waiting.push({ size, start })
        admit()
      })
      try {
        return await upload()
      } finally {
        inFlight -= size
        admit()
      }
    },

    /** Only a successful upload adjusts the window: a failure may be the host's. */
    adjustWindow(size: number, tookMs: number): void {
      if (tookMs > QUICK_MS) window = 0
      // Beyond this `drainTimeMs` would not cover all that is in flight, should the link turn slow
      else if (waiting.length) window = Math.min(window + size, SEND_BUFFER_BYTES)
    },
  }
}
