import { setImmediate as nextTurn } from 'node:timers/promises'

const MOST_IN_A_ROW = 10

/**
 * Works things off one at a time in the order of their arrival, for as long as the link is open. Whatever is left then
 * was not acknowledged and comes again. Everything else gets a turn in between. The work reports its own failures.
 */
export function makeQueue<T>(work: (item: T) => Promise<void>, isOpen: () => boolean): (item: T) => void {
  const waiting: T[] = []
  let isRunning = false

  async function run(): Promise<void> {
    isRunning = true
    for (let done = 1; waiting.length && isOpen(); done++) {
      await work(waiting.shift() as T)
      if (done % MOST_IN_A_ROW === 0) await nextTurn()
    }
    isRunning = false
  }

  return item => {
    waiting.push(item)
    if (!isRunning) void run()
  }
}
