/*
 * Runs batches of uploads through one shared uplink on fake timers and compares how many were in
 * flight as each upload began.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { delay } from '../common/timing'
import { makeUplink } from './uplink'

afterEach(() => vi.useRealTimers())

it('overlaps uploads while they are quick, and sends one at a time after a slow one or a pause', async () => {
  vi.useFakeTimers()
  const uplink = makeUplink()
  const SIZE = 1_000_000
  /** How many are in flight as each one starts. */
  async function batch(durations: number[]): Promise<number[]> {
    const upload = async (ms: number) => {
      const atOnce = uplink.bytesInFlight() / SIZE
      await delay(ms)
      uplink.adjustWindow(SIZE, ms)
      return atOnce
    }
    const all = Promise.all(durations.map(ms => uplink.run(SIZE, () => upload(ms))))
    await vi.runAllTimersAsync()
    return all
  }
  const quick = Array(10).fill(100)
  const slow = Array(7).fill(80_000)

  // While others wait, a quick finish widens the window by 1,000,000 bytes, up to 4,194,304: room
  // for four.
  expect(await batch(quick)).toEqual([1, 1, 2, 2, 3, 3, 4, 4, 4, 4])
  expect(await batch(slow)).toEqual([1, 1, 1, 1, 1, 1, 1])
  // Four slow uploads start before the first finishes and sets the window to 0.
  expect((await batch([...quick, ...slow])).slice(quick.length)).toEqual([4, 4, 4, 4, 1, 1, 1])
})
