import { expect, test } from 'vitest'
import { Curve, generateSignalPubKey } from '../common/crypto'
import { assertMeId, generateRegistrationId, initAuthCreds } from './auth-utils'

test('a new device offers a pre-key signed with its identity and belongs to no account', () => {
  const creds = initAuthCreds()
  const { keyPair, signature, keyId } = creds.signedPreKey
  expect(keyId).toBe(1)
  expect(Curve.verify(creds.signedIdentityKey.public, generateSignalPubKey(keyPair.public), signature)).toBe(true)
  expect(Buffer.from(creds.advSecretKey, 'base64')).toHaveLength(32)

  expect(() => assertMeId(creds)).toThrow(expect.objectContaining({ output: { statusCode: 401 } }))
  expect(assertMeId({ me: { id: '1:2@s.whatsapp.net' } })).toBe('1:2@s.whatsapp.net')
})

test('registration ids fill 14 bits', () => {
  const ids = Array.from({ length: 5000 }, generateRegistrationId)
  expect(Math.min(...ids)).toBeLessThan(100)
  expect(Math.max(...ids)).toBeGreaterThan(16_283)
  expect(Math.max(...ids)).toBeLessThan(16_384)
})
