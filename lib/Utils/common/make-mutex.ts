import { Mutex } from 'async-mutex'

type Task<T> = () => Promise<T> | T

/** Runs tasks one at a time, in call order. A task that rejects does not stop the ones behind it. */
export function makeMutex() {
  const lock = new Mutex()
  return { mutex: <T>(task: Task<T>): Promise<T> => lock.runExclusive(task) }
}

/** One mutex per key. A key that nobody holds or waits for takes no memory. */
export function makeKeyedMutex() {
  const { mutex } = makeMultiKeyMutex()
  return { mutex: <T>(key: string, task: Task<T>): Promise<T> => mutex([key], task) }
}

/**
 * A keyed mutex for tasks that need several keys. A task joins all their queues synchronously, so no two tasks can
 * deadlock.
 */
export function makeMultiKeyMutex() {
  const last = new Map<string, Promise<void>>()

  return {
    mutex<T>(keys: string[], task: Task<T>): Promise<T> {
      const ahead = keys.flatMap(key => last.get(key) ?? [])
      const result = (ahead.length > 1 ? Promise.all(ahead) : Promise.resolve(ahead[0])).then(() => task())
      const release = () => {
        for (const key of keys) if (last.get(key) === released) last.delete(key)
      }
      const released = result.then(release, release)
      for (const key of keys) last.set(key, released)
      return result
    },
  }
}
