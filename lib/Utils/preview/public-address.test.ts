/*
 * Pins the edges of the public address check by example, for IPv4, IPv6 and IPv6 that embeds IPv4.
 */
import { expect, it } from 'vitest'
import { isPublicAddress } from './public-address'

it.each(['8.8.8.8', '172.32.0.1', '100.128.0.1', '2606:4700::1111', '::ffff:8.8.8.8', '64:ff9b::808:808'])(
  'takes "%s" for public',
  address => expect(isPublicAddress(address)).toBe(true),
)

it.each([
  '127.0.0.1',
  '0.0.0.0',
  '10.1.2.3',
  '100.64.0.1',
  '169.254.169.254',
  '172.31.255.255',
  '192.168.1.1',
  '239.1.1.1',
  '255.255.255.255',
  '::',
  '::1',
  'fe80::1',
  'fd00::1',
  'ff02::1',
  '::ffff:127.0.0.1',
  '::ffff:a01:203',
  '64:ff9b::7f00:1',
  '2002:7f00:1::',
  'localhost',
  '',
])('takes "%s" for private', address => expect(isPublicAddress(address)).toBe(false))
