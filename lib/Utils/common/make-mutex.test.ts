import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { makeKeyedMutex, makeMultiKeyMutex, makeMutex } from './make-mutex'

/** A task that notes its start and end, so that two at a time would show. */
const tracked = (log: string[], name: string, ms: number) => async () => {
  log.push(`${name} starts`)
  await sleep(ms)
  log.push(`${name} ends`)
  return name
}

test('tasks run one at a time in call order, even after one has failed', async () => {
  const { mutex } = makeMutex()
  const log: string[] = []
  const results = await Promise.allSettled([
    mutex(tracked(log, 'a', 5)),
    mutex(() => {
      throw new Error('broken')
    }),
    mutex(tracked(log, 'b', 0)),
  ])

  expect(log).toEqual(['a starts', 'a ends', 'b starts', 'b ends'])
  expect(results.map(result => result.status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
})

test('tasks of one key run one at a time, even if one is added while another waits, and other keys run meanwhile', async () => {
  const { mutex } = makeKeyedMutex()
  const log: string[] = []
  const first = mutex('x', tracked(log, 'x1', 10))
  const second = mutex('x', tracked(log, 'x2', 10))
  const other = mutex('y', tracked(log, 'y1', 0))

  expect(await other).toBe('y1')
  await first
  const third = mutex('x', tracked(log, 'x3', 0))
  await Promise.all([second, third])
  expect(log).toEqual(['x1 starts', 'y1 starts', 'y1 ends', 'x1 ends', 'x2 starts', 'x2 ends', 'x3 starts', 'x3 ends'])
})

test('a task with several keys waits for all of them', async () => {
  const { mutex } = makeMultiKeyMutex()
  const log: string[] = []
  await Promise.all([
    mutex(['x'], tracked(log, 'x', 0)),
    mutex(['y'], tracked(log, 'y', 10)),
    mutex(['x', 'y'], tracked(log, 'both', 0)),
  ])
  expect(log.slice(-2)).toEqual(['both starts', 'both ends'])
})
