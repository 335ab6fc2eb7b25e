import { expect, it } from 'vitest'
import { waveformOf } from './audio-metadata'

it('reduces audio to a waveform of 64 steps relative to the loudest, and silence to zeros', () => {
  const samples = Float32Array.from(
    { length: 64 * 10 + 5 },
    (_, place) => (place % 2 ? -1 : 1) * Math.floor(place / 10),
  )
  expect([...waveformOf(samples.fill(999, 640))]).toEqual(
    Array.from({ length: 64 }, (_, step) => Math.floor(100 * step * (1 / 63))),
  )
  // 161 times its reciprocal is a little less than 1
  expect([...waveformOf(new Float32Array(64).fill(161))]).toEqual(Array(64).fill(99))
  expect(waveformOf(new Float32Array(1000))).toEqual(new Uint8Array(64))
  expect(waveformOf(Float32Array.of(1, 1))).toEqual(new Uint8Array(64))
})
