/** The slowest uplink that is served: 100 kbit/s, less what TCP and TLS take of it. */
const SLOWEST_BYTES_PER_MS = 10
/** What the kernel's send buffer holds at most. It takes bytes at once, and doesn't tell when they have left. */
const SEND_BUFFER_BYTES = 4 * 1024 * 1024

/** How long so many bytes may still be on their way after the kernel has taken the last of them. */
export const drainTimeMs = (bytes: number): number => Math.min(bytes, SEND_BUFFER_BYTES) / SLOWEST_BYTES_PER_MS

/** An upload that takes longer than this shows that the link is full. */
const QUICK_MS = 5000

/**
 * Congestion window for the uploads of one socket. Side by side they fill a slow link's queue until the chat connection
 * loses its keep-alive, and none arrives sooner for it. So they start one at a time, and overlap while they are quick.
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
    // The next batch may find another link
    if (inFlight === 0) window = 0
  }

  return {
    bytesInFlight: (): number => inFlight,

    /** Runs the upload of so many bytes when there is room for it. */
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

    /** Only a file that has arrived says something of the link: a failure may be the host's. */
    noteArrival(size: number, tookMs: number): void {
      if (tookMs > QUICK_MS) window = 0
      // Beyond this `drainTimeMs` would not cover all that is in flight, should the link turn slow
      else if (waiting.length) window = Math.min(window + size, SEND_BUFFER_BYTES)
    },
  }
}
