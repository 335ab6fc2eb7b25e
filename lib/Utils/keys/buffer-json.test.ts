import { expect, test } from 'vitest'
import { BufferJSON } from './buffer-json'

test('bytes of every kind are written as base64 and read back', () => {
  const written = JSON.stringify(
    { buffer: Buffer.from([1, 2]), plain: new Uint8Array([3]), empty: new Uint8Array(), list: [4], text: 'x' },
    BufferJSON.replacer,
  )
  expect(written).toBe(
    '{"buffer":{"type":"Buffer","data":"AQI="},"plain":{"type":"Buffer","data":"Aw=="},' +
      '"empty":{"type":"Buffer","data":""},"list":[4],"text":"x"}',
  )
  expect(JSON.parse(written, BufferJSON.reviver)).toEqual({
    buffer: Buffer.from([1, 2]),
    plain: Buffer.from([3]),
    empty: Buffer.alloc(0),
    list: [4],
    text: 'x',
  })
})

test.each([
  ['{"0":7,"1":300}', 'bytes', Buffer.from([7, 44])],
  ['{"0":7,"1":"x"}', 'a plain object', { 0: 7, 1: 'x' }],
  ['{"0":7,"a":1}', 'a plain object', { 0: 7, a: 1 }],
  ['{}', 'a plain object', {}],
  ['{"type":"Buffer","data":[1]}', 'a plain object', { type: 'Buffer', data: [1] }],
])('%s is revived as %s', (json, _kind, value) => {
  expect(JSON.parse(json, BufferJSON.reviver)).toEqual(value)
})
