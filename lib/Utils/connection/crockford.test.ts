import { expect, test } from 'vitest'
import { bytesToCrockford } from './crockford'

test.each([
  [[0, 0, 0, 0, 0], '11111111'],
  [[255, 255, 255, 255, 255], 'ZZZZZZZZ'],
  [[1, 2, 3, 4, 5], '15217216'],
  [[255], 'ZW'],
])('%j reads %s', (bytes, code) => {
  expect(bytesToCrockford(new Uint8Array(bytes))).toBe(code)
})
