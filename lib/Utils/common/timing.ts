import { DisconnectReason } from '../../Types/connection'
import { StatusError } from '../../Types/status-error'

type Work<T> = (resolve: (value: T) => void, reject: (error: unknown) => void) => void

/** The timeout error, with status 408. */
export const timedOut = (data?: unknown): StatusError =>
  new StatusError('Timed Out', { statusCode: DisconnectReason.timedOut, data })

/** The error for work that needs the connection after it has closed, with status 428. */
export const connectionClosed = (data?: unknown): StatusError =>
  new StatusError('Connection Closed', { statusCode: DisconnectReason.connectionClosed, data })

/** Throws a timeout for a request that got no reply. */
export function requireAnswer<T>(answer: T | undefined): T {
  if (answer === undefined) throw timedOut()
  return answer
}

const LAST_STEP_MS = 1000

/**
 * Like `setTimeout`, but in two steps, and returns a function that cancels it. When Android has stopped the process
 * for longer than `ms`, the answer that is waited for may have arrived, and is read between the steps.
 */
export function startTimeout(done: () => void, ms: number): () => void {
  const lastStepMs = Math.min(ms, LAST_STEP_MS)
  let timer = setTimeout(() => {
    timer = setTimeout(done, lastStepMs)
  }, ms - lastStepMs)
  return () => clearTimeout(timer)
}

/** Like `new Promise(work)`, but rejects with 408 after `ms`. With `undefined` or 0 there is no timeout. */
export function promiseTimeout<T>(ms: number | undefined, work: Work<T>): Promise<T> {
  if (!ms) return new Promise(work)

  // Captured here, as the timer's stack would not show the caller; it is formatted only when read
  const trace = new Error('Timed Out')
  return new Promise((resolve, reject) => {
    const cancel = startTimeout(() => {
      const { stack } = trace
      reject(Object.assign(timedOut({ stack }), { stack }))
    }, ms)
    new Promise(work).then(resolve, reject).finally(cancel)
  })
}

export const delay = (ms: number): Promise<void> => delayCancellable(ms).delay

/** A delay that rejects with "Cancelled" when it is cancelled before its end. */
export function delayCancellable(ms: number): { delay: Promise<void>; cancel: () => void } {
  const trace = new Error('Cancelled')
  let cancel = () => {}
  const delay = new Promise<void>((resolve, reject) => {
    const timer = setTimeout(resolve, ms)
    cancel = () => {
      clearTimeout(timer)
      reject(new StatusError('Cancelled', { data: { stack: trace.stack } }))
    }
  })
  // Avoids an unhandled rejection when nobody awaits a cancelled delay
  delay.catch(() => {})
  return { delay, cancel }
}

/** A debounce timer: each `start` restarts the interval, and may replace the interval or the task. */
export function debouncedTimeout(intervalMs = 1000, task?: () => void) {
  let timer: NodeJS.Timeout | undefined
  return {
    start(newIntervalMs?: number, newTask?: () => void): void {
      intervalMs = newIntervalMs || intervalMs
      task = newTask ?? task
      clearTimeout(timer)
      timer = setTimeout(() => task?.(), intervalMs)
    },
    cancel(): void {
      clearTimeout(timer)
    },
    setTask(newTask: () => void): void {
      task = newTask
    },
    setInterval(newIntervalMs: number): void {
      intervalMs = newIntervalMs
    },
  }
}
