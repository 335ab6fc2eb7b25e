import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { promiseTimeout } from './timing'

type Start<T> = (resolve: (value: T) => void, reject: (error: unknown) => void) => (() => void) | undefined

/**
 * A promise that rejects with "Timed Out" after `ms`, and with the signal's reason as soon as that is aborted. `start`
 * may return a cleanup function.
 */
export async function abortableWait<T>(
  signal: AbortSignal | undefined,
  ms: number | undefined,
  start: Start<T>,
): Promise<T> {
  let cleanUp: (() => void) | undefined
  let onAbort = () => {}
  try {
    return await promiseTimeout<T>(ms, (resolve, reject) => {
      signal?.throwIfAborted()
      onAbort = () => reject(signal?.reason)
      signal?.addEventListener('abort', onAbort)
      cleanUp = start(resolve, reject)
    })
  } finally {
    signal?.removeEventListener('abort', onAbort)
    cleanUp?.()
  }
}

/** An abortable delay before a retry. Resolves to true after `ms`, or to false as soon as `ended` is aborted. */
export const pause = (ms: number, ended?: AbortSignal): Promise<boolean> =>
  abortableWait<boolean>(ended, undefined, resolve => {
    const timer = setTimeout(resolve, ms, true)
    return () => clearTimeout(timer)
  }).catch(() => false)

/** Waits until every task has settled, then rejects with the first one's error if any failed. */
export async function settleAll(tasks: Iterable<unknown>): Promise<void> {
  const outcomes = await Promise.allSettled(tasks)
  const failure = outcomes.find(outcome => outcome.status === 'rejected')
  if (failure) throw failure.reason
}

const BATCH_SIZE = 32

/** Maps a list in batches, since a thousand queued tasks cost more than their work. A failure stops no later batch. */
export async function inBatches<T, R>(items: T[], work: (item: T) => Promise<R>): Promise<R[]> {
  const started: Promise<R>[] = []
  for (let first = 0; first < items.length; first += BATCH_SIZE) {
    const batch = items.slice(first, first + BATCH_SIZE).map(work)
    started.push(...batch)
    await Promise.allSettled(batch)
    // Work that completes without I/O never yields to the event loop
    if (first + BATCH_SIZE < items.length) await yieldToEventLoop()
  }
  return Promise.all(started)
}
