/*
 * Checks the crypto helpers in three ways: against published test vectors, against libsignal as an
 * independent implementation, and by round trips and inputs that must be refused. Most binary
 * values are written as hex and decoded by `hex`. `blocks` and `key` are shared by the AES-CTR and
 * AES-CBC checks, and `key` serves again as an HKDF salt. One test counts live key objects on the
 * heap, so it depends on which buffers are still reachable at that point.
 */
import { generateKeyPairSync, randomBytes } from 'node:crypto'
import { queryObjects } from 'node:v8'
import { hkdf as independentHkdf, PrivateKey, PublicKey } from '@signalapp/libsignal-client'
import { expect, test } from 'vitest'
import {
  aesDecrypt,
  aesDecryptCTR,
  aesDecryptGCM,
  aesEncryptCTR,
  aesEncryptGCM,
  aesEncrypWithIV,
  Curve,
  derivePairingCodeKey,
  generateSignalPubKey,
  hkdf,
  hmacSign,
  signedKeyPair,
} from './crypto'

const hex = (text: string) => Buffer.from(text, 'hex')

test('the shared secret is the published one', () => {
  const cases = [
    [
      'a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4',
      'e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c',
      'c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552',
    ],
    [
      '4b66e9d4d1b4673c5ad22691957d6af5c11b6421e0ea01d42ca4169e7918ba0d',
      'e5210f12786811d3f4b7959d0538ae2c31dbe7106fc03c3efc4cd549c715a493',
      '95cbde9476e8907d7aade45cb4b873f88b595a68799fa152e6f8f7647aac7957',
    ],
    [
      '5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb',
      '8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a',
      '4a5d9d5ba4ce2de1728e3bf480350f25e07e21c947d19e3376f09b3c1e161742',
    ],
  ].map(texts => texts.map(hex) as [Buffer, Buffer, Buffer])
  for (const [secret, point, shared] of cases) {
    expect(Curve.sharedKey(secret, point)).toEqual(shared)
    // The same point with its type byte in front must give the same secret.
    expect(Curve.sharedKey(secret, generateSignalPubKey(point))).toEqual(shared)
  }
  const [secret, point] = cases[0]!
  // The first is 31 bytes long and the second has a wrong type byte, so both fail the format
  // check. The third has a valid length and passes that check, so the error has to come from the
  // key import or the agreement.
  for (const malformed of [point.subarray(1), Buffer.concat([hex('06'), point]), Buffer.alloc(32)])
    expect(() => Curve.sharedKey(secret, malformed)).toThrow()
})

test('key pairs and signatures work with an independent library', () => {
  // The round is also the message length, so the first round signs an empty message. Fresh random
  // keys exercise both branches of `signingKey`, which negates the scalar for about half of them.
  for (let round = 0; round < 200; round++) {
    const ours = Curve.generateKeyPair()
    const theirs = PrivateKey.generate()
    const message = randomBytes(round)

    // libsignal reads only the 33-byte form, so the raw key needs its type byte.
    const ourPublic = PublicKey.deserialize(Buffer.from(generateSignalPubKey(ours.public)))
    expect(PrivateKey.deserialize(Buffer.from(ours.private)).getPublicKey().compare(ourPublic)).toBe(0)
    expect(ourPublic.verify(message, Curve.sign(ours.private, message))).toBe(true)

    const theirPublic = theirs.getPublicKey().serialize()
    const signature = theirs.sign(message)
    expect(Curve.verify(theirPublic, message, signature)).toBe(true)
    // Flips one bit, in a different place from round to round. Round 63 flips bit 7 of byte 63,
    // which is the sign bit that `verify` moves from the signature into the Edwards key, so that
    // path must fail as well.
    signature[round % 64]! ^= 1 << (round % 8)
    expect(Curve.verify(theirPublic, message, signature)).toBe(false)
  }
})

test('no two signatures share a nonce, which would give the private key away', () => {
  const { private: secret } = Curve.generateKeyPair()
  // The first 32 bytes of a signature are the nonce's point, so equal prefixes would mean equal
  // nonces. Two signatures with one nonce satisfy s1 - s2 = (c1 - c2) * key, which can be solved
  // for the key. Signing 'two' twice shows that the nonce does not depend on the message alone.
  const commitments = ['one', 'two', 'two'].map(text => Curve.sign(secret, Buffer.from(text)).toString('hex', 0, 32))
  expect(new Set(commitments).size).toBe(3)
})

test('the cached form of a private key is freed with its buffer, and renewed when the buffer is overwritten', () => {
  // Node does not export this class, so it is taken from a throwaway instance.
  const PrivateKeyObject = generateKeyPairSync('x25519').privateKey.constructor
  // Only the public half is kept, so this pair's private buffer, and with it the cached key
  // object, can be collected.
  const peer = Curve.generateKeyPair().public
  const secret = Curve.generateKeyPair().private
  Curve.sharedKey(secret, peer)
  // `queryObjects` collects garbage before it counts. Only the object cached for `secret` may
  // remain, as that buffer is still in use below.
  expect(queryObjects(PrivateKeyObject, { format: 'count' })).toBeLessThanOrEqual(1)

  const next = Curve.generateKeyPair().private
  // The buffer stays the same WeakMap key while its bytes change. A cache that looked at identity
  // alone would return the old key's result.
  secret.set(next)
  expect(Curve.sharedKey(secret, peer)).toEqual(Curve.sharedKey(next, peer))
})

test('a signed key pair covers the type byte', () => {
  const identity = Curve.generateKeyPair()
  const { keyPair, signature, keyId } = signedKeyPair(identity, 7)
  expect(keyId).toBe(7)
  expect(Curve.verify(identity.public, generateSignalPubKey(keyPair.public), signature)).toBe(true)
  // `verify` tolerates a missing type byte in the key argument, but not in the message, where the
  // raw key is simply different data.
  expect(Curve.verify(identity.public, keyPair.public, signature)).toBe(false)
})

test('a signature check never throws', () => {
  const { public: key, private: secret } = Curve.generateKeyPair()
  const message = Buffer.from('message')
  const signature = Curve.sign(secret, message)
  const absent = undefined as unknown as Uint8Array
  // This is p - 1 in little-endian order, with p = 2^255 - 19. It makes u + 1 zero in the
  // conversion to an Edwards key, so the division has no result.
  const minusOne = hex(`ec${'ff'.repeat(30)}7f`)
  const cases: Parameters<typeof Curve.verify>[] = [
    [absent, message, signature],
    [key.subarray(1), message, signature],
    [minusOne, message, signature],
    [key, absent, signature],
    [key, message, absent],
    [key, message, signature.subarray(1)],
  ]
  for (const args of cases) expect(Curve.verify(...args)).toBe(false)
})

const blocks = hex(
  '6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e5130c81c46a35ce411e5fbc1191a0a52eff69f2445df4f9b17ad2b417be66c3710',
)
const key = hex('603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4')

test('AES-CTR and AES-CBC give the published ciphertexts and decrypt them', () => {
  const counter = hex('f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff')
  const stream = aesEncryptCTR(blocks, key, counter)
  expect(stream.toString('hex')).toBe(
    '601ec313775789a5b7a7f504bbf3d228f443e3ca4d62b59aca84e990cacaf5c52b0930daa23de94ce87017ba2d84988ddfc9c58db67aada613c2dd08457941a6',
  )
  expect(aesDecryptCTR(stream, key, counter)).toEqual(blocks)

  const iv = hex('000102030405060708090a0b0c0d0e0f')
  const chained = aesEncrypWithIV(blocks, key, iv)
  // The input fills four blocks exactly, so CBC padding adds a fifth: 64 + 16 = 80 bytes. The
  // published value covers only the first 64.
  expect(chained.subarray(0, 64).toString('hex')).toBe(
    'f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d39f23369a9d9bacfa530e26304231461b2eb05e2c39be9fcda6c19078c6a9d1b',
  )
  expect(chained.length).toBe(80)
  // `aesDecrypt` takes the IV from the first 16 bytes, which `aesEncrypWithIV` does not return.
  expect(aesDecrypt(Buffer.concat([iv, chained]), key)).toEqual(blocks)
  // Without the padding block, the data's own last block is read as padding. It ends in 0x10,
  // which claims sixteen such bytes, but the byte before it is 0x37.
  expect(() => aesDecrypt(Buffer.concat([iv, chained.subarray(0, 64)]), key)).toThrow()
})

test('AES-GCM gives the published ciphertext, and refuses other data and short tags', () => {
  const gcmKey = hex('feffe9928665731c6d6a8f9467308308feffe9928665731c6d6a8f9467308308')
  const iv = hex('cafebabefacedbaddecaf888')
  const data = hex('feedfacedeadbeeffeedfacedeadbeefabaddad2')
  const plaintext = hex(
    'd9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a721c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b39',
  )
  const sealed = aesEncryptGCM(plaintext, gcmKey, iv, data)
  // 60 bytes of ciphertext, which is not a whole number of blocks, and then the 16-byte tag.
  expect(sealed.toString('hex')).toBe(
    '522dc1f099567d07f47f37a32a84427d643a8cdcbfe5c0c97598a2bd2555d1aa8cb08e48590dbb3da7b08b1056828838c5f61e6393ba7a0abcc9f662' +
      '76fc6ece0f4e1768cddf8853bb2d551b',
  )
  expect(aesDecryptGCM(sealed, gcmKey, iv, data)).toEqual(plaintext)
  expect(() => aesDecryptGCM(sealed, gcmKey, iv, data.subarray(1))).toThrow()
  // Without `authTagLength`, Node would accept a tag of four bytes
  const empty = aesEncryptGCM(Buffer.alloc(0), gcmKey, iv, data)
  // With an empty plaintext the sealed form is the tag alone, so each slice is a shortened tag.
  for (const length of [0, 4, 15]) expect(() => aesDecryptGCM(empty.subarray(0, length), gcmKey, iv, data)).toThrow()
})

test('HKDF, HMAC and PBKDF2 give known values', async () => {
  const material = Buffer.alloc(22, 0x0b)
  // 42 bytes take one whole SHA-256 block and 10 bytes of a second, so this also covers the cut at
  // the end.
  expect(hkdf(material, 42).toString('hex')).toBe(
    '8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8',
  )
  // 80 bytes need three blocks, each chained to the one before. The umlaut shows that `info` is
  // hashed as UTF-8.
  expect(hkdf(material, 80, { salt: key, info: 'Schlüssel' })).toEqual(
    independentHkdf(80, material, Buffer.from('Schlüssel'), key),
  )

  const data = Buffer.from('what do ya want for nothing?')
  expect(hmacSign(data, Buffer.from('Jefe')).toString('hex')).toBe(
    '5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843',
  )
  expect(hmacSign(data, Buffer.from('Jefe'), 'sha512').toString('hex')).toBe(
    '164b7a7bfcf819e2e395fbe73b56e0a387bd64222e831fd610270cd7ea2505549758bf75c05a994a6d034f65f8f0e6fdcaeab1a34d4a6b4b636e070a38bce737',
  )

  const salt = Buffer.from(Array.from({ length: 32 }, (_, index) => index))
  // The expected value also pins the round count, 2 << 16 = 131072: another count would derive
  // another key.
  expect((await derivePairingCodeKey('1ABC234D', salt)).toString('hex')).toBe(
    'c6feb8964177bdecb0ad3779bd502d70cbdf45e1f17edb32567edad0796cc813',
  )
})
