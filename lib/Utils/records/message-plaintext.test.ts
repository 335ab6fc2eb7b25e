import { expect, test } from 'vitest'
import { proto } from '../../../ZIZidur'
import { encodeNewsletterMessage, encodeWAMessage, unpadRandomMax16 } from './message-plaintext'

test('a message is padded by 1 to 16 bytes that come off again', () => {
  const message = { conversation: 'שלום' }
  const plain = encodeNewsletterMessage(message)
  expect(proto.Message.decode(plain).conversation).toBe('שלום')

  const pads = Array.from({ length: 500 }, () => {
    const padded = encodeWAMessage(message)
    expect([...unpadRandomMax16(padded)]).toEqual([...plain])
    return padded.length - plain.length
  })
  expect([Math.min(...pads), Math.max(...pads)]).toEqual([1, 16])
})

test('a pad longer than its message is refused', () => {
  expect([...unpadRandomMax16(new Uint8Array([1]))]).toEqual([])
  expect(() => unpadRandomMax16(new Uint8Array([2]))).toThrow('unpad given 1 bytes, but pad is 2')
  expect(() => unpadRandomMax16(new Uint8Array())).toThrow('unpadPkcs7 given empty bytes')
})
