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
