import { expect, test } from 'vitest'
import { getCodeFromWSError, getErrorCodeFromStreamError } from './disconnect-codes'

test.each([
  [{ code: '515' }, 'conflict', 'restart required', 515],
  [{}, 'conflict', 'conflict', 440],
  [{ code: '401' }, 'conflict', 'conflict', 401],
  [{}, 'constructor', 'constructor', 500],
  [{}, undefined, 'unknown', 500],
])('a stream error %j with the child "%s" gives "%s", %i', (attrs, child, reason, statusCode) => {
  const content = child ? [{ tag: child, attrs: {} }] : []
  expect(getErrorCodeFromStreamError({ tag: 'stream:error', attrs, content })).toEqual({ reason, statusCode })
})

test.each([
  ['Unexpected server response: 403', undefined, 403],
  ['Unexpected server response: 302', undefined, 500],
  ['getaddrinfo failed', 'ENOTFOUND', 408],
  ['Opening handshake has timed out', undefined, 408],
  ['Timed Out', undefined, 500],
])('a WebSocket error "%s" with the code %s gives %i', (message, code, status) => {
  expect(getCodeFromWSError(Object.assign(new Error(message), { code }))).toBe(status)
})
