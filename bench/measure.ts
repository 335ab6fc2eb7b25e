import { readFileSync } from 'node:fs'

/** One line of the report. `value` is relative to a baseline, or an absolute figure in the unit that `name` gives. */
export interface Measurement {
  name: string
  value: number
  /** Inclusive. */
  limit: number
}

type Work = () => unknown

/**
 * The best time of `ours` over the best of `theirs`. They alternate, so that machine load affects both. `prepare` runs,
 * untimed, before each sample.
 */
export async function timeRatio(ours: Work, theirs: Work, turns = 15, prepare?: () => void): Promise<number> {
  let ourBest = Number.POSITIVE_INFINITY
  let theirBest = Number.POSITIVE_INFINITY
  for (let turn = 0; turn < turns; turn++) {
    prepare?.()
    ourBest = Math.min(ourBest, await timeOf(ours))
    prepare?.()
    theirBest = Math.min(theirBest, await timeOf(theirs))
  }
  return ourBest / theirBest
}

/** Milliseconds per run, averaged over enough runs to take more than 10 ms. */
async function timeOf(work: Work): Promise<number> {
  for (let runs = 1; ; runs *= 2) {
    const start = performance.now()
    for (let run = 0; run < runs; run++) {
      const pending = work()
      if (pending instanceof Promise) await pending
    }
    const elapsed = performance.now() - start
    if (elapsed > 10) return elapsed / runs
  }
}

/** A process's RSS in bytes: current ("VmRSS") or peak ("VmHWM"). */
export const memoryOf = (pid: number | undefined, field: 'VmRSS' | 'VmHWM'): number =>
  Number(new RegExp(`${field}:\\s+(\\d+)`).exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) * 1024

/**
 * Monitors the event loop until the returned function is called, which returns the longest stall in milliseconds.
 * `monitorEventLoopDelay` misses a stall that begins before its first tick or ends after its last one.
 */
export function monitorStalls(): () => number {
  let longest = 0
  let last = performance.now()
  const tick = () => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
  }
  const timer = setInterval(tick, 1)
  return () => {
    clearInterval(timer)
    tick()
    return longest
  }
}

/** The longest event loop stall during `work`. The best of several runs counts, since other processes interfere. */
export async function longestStall(work: () => Promise<void>, turns = 15): Promise<Measurement> {
  let best = Number.POSITIVE_INFINITY
  for (let turn = 0; turn < turns; turn++) {
    const stopMonitor = monitorStalls()
    await work()
    best = Math.min(best, stopMonitor())
  }
  return { name: 'longest event loop stall, in ms', value: best, limit: 50 }
}
