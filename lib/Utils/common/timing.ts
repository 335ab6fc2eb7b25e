import { DisconnectReason } from '../../Types/connection'
import { StatusError } from '../../Types/status-error'

type Work<T> = (resolve: (value: T) => void, reject: (error: unknown) => void) => void

/** How every wait fails that has reached its time limit. */
export const timedOut = (data?: unknown): StatusError =>
  new StatusError('Timed Out', { statusCode: DisconnectReason.timedOut, data })

/** Silence is not success: a request that got no answer has timed out. */
export function requireAnswer<T>(answer: T | undefined): T {
  if (answer === undefined) throw timedOut()
  return answer
}

/** Runs work that reports back through `resolve` or `reject`, for at most `ms`; without `ms` for as long as it takes. */
export function promiseTimeout<T>(ms: number | undefined, work: Work<T>): Promise<T> {
  if (!ms) return new Promise(work)

  // The timer knows nothing of the caller, so the trace is taken here; its text is made only when it is read
  const trace = new Error('Timed Out')
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      const { stack } = trace
      reject(Object.assign(timedOut({ stack }), { stack }))
    }, ms)
    new Promise(work).then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

export const delay = (ms: number): Promise<void> => delayCancellable(ms).delay

/** A delay that fails with "Cancelled" when it is called off before its end. */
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
  // Whoever cancels need not be listening
  delay.catch(() => {})
  return { delay, cancel }
}

/** A one-shot timer: each `start` begins the interval anew and may bring another interval or task. */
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
