import { setImmediate as turn } from 'node:timers/promises'
import { delayCancellable } from './timing'

/**
 * Waits before another attempt, but not beyond the life of whatever the attempt is for.
 * Tells whether the whole time has passed.
 */
export async function pause(ms: number, ended?: AbortSignal): Promise<boolean> {
  if (ended?.aborted) return false
  const { delay, cancel } = delayCancellable(ms)
  ended?.addEventListener('abort', cancel)
  return delay
    .then(
      () => true,
      () => false,
    )
    .finally(() => ended?.removeEventListener('abort', cancel))
}

/** Waits until every task has ended, whatever became of it, and then fails with the first failure. */
export async function allEnded(tasks: Iterable<unknown>): Promise<void> {
  const outcomes = await Promise.allSettled(tasks)
  const failure = outcomes.find(outcome => outcome.status === 'rejected')
  if (failure) throw failure.reason
}

const BATCH_SIZE = 32

/** Works through a list a batch at a time: a thousand tasks waiting in line cost more than their work. */
export async function inBatches<T, R>(items: T[], work: (item: T) => Promise<R>): Promise<R[]> {
  const begun: Promise<R>[] = []
  for (let first = 0; first < items.length; first += BATCH_SIZE) {
    const batch = items.slice(first, first + BATCH_SIZE).map(work)
    begun.push(...batch)
    await Promise.allSettled(batch)
    // Work that completes without I/O never yields to the event loop
    if (first + BATCH_SIZE < items.length) await turn()
  }
  return Promise.all(begun)
}
