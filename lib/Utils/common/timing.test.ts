import { readFile } from 'node:fs/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { debouncedTimeout, delayCancellable, promiseTimeout } from './timing'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

test('work in time gives its value or its failure, and leaves no timer', async () => {
  await expect(promiseTimeout(50, resolve => resolve('done'))).resolves.toBe('done')
  await expect(promiseTimeout(50, (_, reject) => reject(new Error('failed')))).rejects.toThrow('failed')
  const failingStart = promiseTimeout(50, () => {
    throw new Error('not started')
  })
  await expect(failingStart).rejects.toThrow('not started')
  expect(vi.getTimerCount()).toBe(0)
})

test('work that takes too long fails with 408, saying who waited', async () => {
  const late = expect(promiseTimeout(50, () => {})).rejects.toMatchObject({
    message: 'Timed Out',
    output: { statusCode: 408 },
    stack: expect.stringContaining('timing.test'),
    data: { stack: expect.stringContaining('timing.test') },
  })
  await vi.advanceTimersByTimeAsync(50)
  await late
})

test('an answer that came while the process was stopped is still in time', async () => {
  vi.useRealTimers()
  const answer = promiseTimeout(1100, (resolve, reject) => readFile(import.meta.filename).then(resolve, reject))
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1200)
  await expect(answer).resolves.toBeInstanceOf(Buffer)
})

test('a cancelled delay fails; cancelled too late it changes nothing', async () => {
  const cancelled = delayCancellable(10)
  cancelled.cancel()
  await expect(cancelled.delay).rejects.toMatchObject({ message: 'Cancelled', output: { statusCode: 500 } })

  const passed = delayCancellable(10)
  await vi.advanceTimersByTimeAsync(10)
  passed.cancel()
  await expect(passed.delay).resolves.toBeUndefined()
  expect(vi.getTimerCount()).toBe(0)
})

test('a debounced task runs once, one interval after the last start', async () => {
  const runs: string[] = []
  const timer = debouncedTimeout(100, () => runs.push('first'))
  timer.start()
  await vi.advanceTimersByTimeAsync(60)
  timer.start(0)
  await vi.advanceTimersByTimeAsync(99)
  expect(runs).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(runs).toEqual(['first'])

  timer.start(10, () => runs.push('second'))
  await vi.advanceTimersByTimeAsync(10)
  timer.start()
  timer.cancel()
  await vi.advanceTimersByTimeAsync(1000)
  expect(runs).toEqual(['first', 'second'])
})
