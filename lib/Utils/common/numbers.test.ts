import { expect, test } from 'vitest'
import { encodeBigEndian, toNumber } from './numbers'

test.each([
  [258, 4, [0, 0, 1, 2]],
  [258, 3, [0, 1, 2]],
  [0xfffefdfc, 4, [255, 254, 253, 252]],
  [0x1_0000_0001, 6, [0, 0, 0, 0, 0, 1]],
])('encodes %i big-endian in %i bytes: %j', (value, width, bytes) => {
  expect([...encodeBigEndian(value, width)]).toEqual(bytes)
})

test('64-bit integers, numbers and nothing all give a number', () => {
  expect([{ low: 5 }, { low: 5, toNumber: () => 2 ** 40 }, 7, null, undefined].map(toNumber)).toEqual([
    5,
    2 ** 40,
    7,
    0,
    0,
  ])
})
