/*
 * Pins the three MACs to fixed hex values, so that a change in the order, length or encoding of
 * their input shows. The patch MAC is built from the other two, so an error in either changes it
 * as well.
 */
import { expect, test } from 'vitest'
import { proto } from '../../../ZIZidur'
import { generateMac, generatePatchMac, generateSnapshotMac } from './macs'

const key = (byte: number) => Buffer.alloc(32, byte)

test('the MACs have their known values', () => {
  const encrypted = Buffer.concat([Buffer.alloc(16), Buffer.alloc(16, 0x11)])
  // Six bytes, which with the operation byte give a length trailer of 7.
  const keyId = Buffer.from('000102030405', 'hex')
  const valueMac = generateMac(proto.SyncdMutation.SyncdOperation.SET, encrypted, keyId, key(3))
  const snapshotMac = generateSnapshotMac(Buffer.alloc(128), 5, 'regular_high', key(4))
  const patchMac = generatePatchMac(snapshotMac, [valueMac], 5, 'regular_high', key(5))
  expect([valueMac, snapshotMac, patchMac].map(mac => mac.toString('hex'))).toEqual([
    '86f0e7b36971dafed2331c997df78b1be4405fb22f1a28cac9dd157a78f614e6',
    '26933015d4f48f4f647a11cbb07112ddb8b298706469f7aeacef5be4d5e42c38',
    'aef5ff461db62fac159c60d3bd2711389c72c4ca2132b8eaa0311eed5e0f466a',
  ])
  // The largest version that fits is 2 ** 32 - 1; one more throws instead of wrapping to 0.
  expect(() => generateSnapshotMac(Buffer.alloc(128), 2 ** 32, 'regular', key(4))).toThrow(RangeError)
})
