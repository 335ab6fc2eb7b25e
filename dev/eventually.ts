import { vi } from 'vitest'

/** Retries a check until it passes. Like the suite's own, its time limit only ends a test that hangs. */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: 100_000, interval: 10 })
