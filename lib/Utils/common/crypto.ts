import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  verify as ed25519Verify,
  type KeyObject,
  pbkdf2,
  randomBytes,
} from 'node:crypto'
import { promisify } from 'node:util'
import { ed25519 } from '@noble/curves/ed25519.js'
import { bytesToNumberLE, numberToBytesLE } from '@noble/curves/utils.js'
import { LRUCache } from 'lru-cache'
import { KEY_BUNDLE_TYPE } from '../../Defaults/constants'
import type { CurveKeyPair, SignedCurveKeyPair } from '../../Types/auth'
import { toBase64url } from './base64'

/** Prepends the type byte to a raw public key. A key of 33 bytes has it already. */
export const generateSignalPubKey = (key: Uint8Array): Uint8Array =>
  key.length === 33 ? key : Buffer.concat([KEY_BUNDLE_TYPE, key])

/** X25519 key agreement and XEdDSA signatures. Public keys are accepted with or without their type byte. */
export const Curve = {
  generateKeyPair(): CurveKeyPair {
    // Not generateKeyPairSync: in Node 20 it hangs when many pairs are generated and exported
    const secret = clamp(randomBytes(32))
    return { private: secret, public: fromBase64url(createPublicKey(agreementKey(secret)).export({ format: 'jwk' }).x) }
  },

  sharedKey(privateKey: Uint8Array, publicKey: Uint8Array): Buffer {
    const key = { kty: 'OKP', crv: 'X25519', x: toBase64url(withoutTypeByte(publicKey)) }
    return diffieHellman({
      privateKey: agreementKey(privateKey),
      publicKey: createPublicKey({ format: 'jwk', key }),
    })
  },

  sign(privateKey: Uint8Array, data: Uint8Array): Buffer {
    const { scalar, point } = signingKey(privateKey)
    const nonce = scalarFrom(sha512(NONCE_PREFIX, numberToBytesLE(scalar, 32), data, randomBytes(64)))
    const commitment = Point.BASE.multiply(nonce).toBytes()
    const challenge = scalarFrom(sha512(commitment, point, data))
    return Buffer.concat([commitment, numberToBytesLE(Point.Fn.create(nonce + challenge * scalar), 32)])
  },

  verify(publicKey: Uint8Array, message: Uint8Array, signature: Uint8Array): boolean {
    try {
      // A Curve25519 key lacks the sign of its Edwards point. Many signers put it in the signature's top bit
      const plain = Buffer.from(signature)
      const sign = plain[63]! & 0x80
      plain[63]! &= 0x7f
      return ed25519Verify(null, message, verificationKey(withoutTypeByte(publicKey), sign), plain) === true
    } catch {
      return false
    }
  },
}

export function signedKeyPair(identityKeyPair: CurveKeyPair, keyId: number): SignedCurveKeyPair {
  const keyPair = Curve.generateKeyPair()
  const signature = Curve.sign(identityKeyPair.private, generateSignalPubKey(keyPair.public))
  return { keyPair, signature, keyId }
}

const { Point } = ed25519

/** Domain separation: keeps the nonce's hash apart from every hash that begins with a point. */
const NONCE_PREFIX = Buffer.from([0xfe, ...Array<number>(31).fill(0xff)])

/** The PKCS #8 DER prefix of a raw X25519 private key. */
const PKCS8_HEADER = Buffer.from('302e020100300506032b656e04220420', 'hex')

const agreementKey = memoized((privateKey): KeyObject => {
  try {
    return createPrivateKey({ format: 'jwk', key: { kty: 'OKP', crv: 'X25519', x: '', d: toBase64url(privateKey) } })
  } catch {
    // Newer Node versions validate the JWK's public half, which isn't known here. They import DER just as fast; Node 20
    // takes ten times as long
    return createPrivateKey({ format: 'der', type: 'pkcs8', key: Buffer.concat([PKCS8_HEADER, privateKey]) })
  }
})

/** The private key as a scalar whose point has sign bit 0, so that plain Ed25519 verifiers accept the signature too. */
const signingKey = memoized(privateKey => {
  if (privateKey.length !== 32) throw new Error('Invalid private key')
  const scalar = scalarFrom(clamp(Buffer.from(privateKey)))
  const point = Point.BASE.multiply(scalar)
  const negative = (point.toBytes()[31]! & 0x80) !== 0
  return negative
    ? { scalar: Point.Fn.neg(scalar), point: point.negate().toBytes() }
    : { scalar, point: point.toBytes() }
})

/**
 * Importing a private key costs as much as using it. The result is cached in a WeakMap keyed by the caller's buffer, so
 * that a spent key, or one of a wiped account, is garbage-collected with that buffer.
 */
function memoized<T>(prepare: (privateKey: Uint8Array) => T): (privateKey: Uint8Array) => T {
  const cache = new WeakMap<Uint8Array, { bytes: Uint8Array; prepared: T }>()
  return privateKey => {
    const cached = cache.get(privateKey)
    // The caller may have overwritten its buffer
    if (cached && Buffer.compare(cached.bytes, privateKey) === 0) return cached.prepared
    const prepared = prepare(privateKey)
    cache.set(privateKey, { bytes: new Uint8Array(privateKey), prepared })
    return prepared
  }
}

/** The same few public keys recur: the signing keys of a group's active senders. */
const verificationKeys = new LRUCache<string, KeyObject>({ max: 100 })

/** The Edwards form of a Curve25519 key: y = (u - 1) / (u + 1), and the sign of x in the top bit. */
function verificationKey(publicKey: Uint8Array, sign: number): KeyObject {
  const name = toBase64url(publicKey) + sign
  const cached = verificationKeys.get(name)
  if (cached) return cached
  const u = Point.Fp.create(bytesToNumberLE(publicKey) & ((1n << 255n) - 1n))
  const y = numberToBytesLE(Point.Fp.div(u - 1n, u + 1n), 32)
  y[31]! |= sign
  const key = createPublicKey({ format: 'jwk', key: { kty: 'OKP', crv: 'Ed25519', x: toBase64url(y) } })
  verificationKeys.set(name, key)
  return key
}

function withoutTypeByte(publicKey: Uint8Array): Uint8Array {
  if (publicKey.length === 32) return publicKey
  if (publicKey.length === 33 && publicKey[0] === KEY_BUNDLE_TYPE[0]) return publicKey.subarray(1)
  throw new Error('Invalid public key')
}

function clamp(secret: Buffer): Buffer {
  secret[0]! &= 0xf8
  secret[31] = (secret[31]! & 0x7f) | 0x40
  return secret
}

const scalarFrom = (bytes: Uint8Array): bigint => Point.Fn.create(bytesToNumberLE(bytes))

function sha512(...parts: Uint8Array[]): Buffer {
  const hash = createHash('sha512')
  for (const part of parts) hash.update(part)
  return hash.digest()
}

const fromBase64url = (text = ''): Buffer => Buffer.from(text, 'base64url')

const gcm = { authTagLength: 16 }

/** Returns the ciphertext followed by the auth tag. */
export function aesEncryptGCM(plaintext: Uint8Array, key: Uint8Array, iv: Uint8Array, additionalData: Uint8Array) {
  const cipher = createCipheriv('aes-256-gcm', key, iv, gcm).setAAD(additionalData)
  const ciphertext = cipher.update(plaintext)
  cipher.final()
  return Buffer.concat([ciphertext, cipher.getAuthTag()])
}

export function aesDecryptGCM(input: Uint8Array, key: Uint8Array, iv: Uint8Array, additionalData?: Uint8Array) {
  const decipher = createDecipheriv('aes-256-gcm', key, iv, gcm)
  if (additionalData) decipher.setAAD(additionalData)
  decipher.setAuthTag(input.subarray(-gcm.authTagLength))
  const plaintext = decipher.update(input.subarray(0, -gcm.authTagLength))
  decipher.final()
  return plaintext
}

export const aesEncryptCTR = (plaintext: Uint8Array, key: Uint8Array, iv: Uint8Array): Buffer =>
  createCipheriv('aes-256-ctr', key, iv).update(plaintext)

export const aesDecryptCTR = aesEncryptCTR

/** AES-256-CBC. Returns a random IV followed by the ciphertext. */
export function aesEncrypt(plaintext: Uint8Array, key: Uint8Array): Buffer {
  const iv = randomBytes(16)
  return Buffer.concat([iv, aesEncrypWithIV(plaintext, key, iv)])
}

export const aesDecrypt = (input: Uint8Array, key: Uint8Array): Buffer =>
  aesDecryptWithIV(input.subarray(16), key, input.subarray(0, 16))

/** Misspelt, but callers depend on the name. */
export function aesEncrypWithIV(plaintext: Uint8Array, key: Uint8Array, iv: Uint8Array): Buffer {
  const cipher = createCipheriv('aes-256-cbc', key, iv)
  return Buffer.concat([cipher.update(plaintext), cipher.final()])
}

export function aesDecryptWithIV(ciphertext: Uint8Array, key: Uint8Array, iv: Uint8Array): Buffer {
  const decipher = createDecipheriv('aes-256-cbc', key, iv)
  return Buffer.concat([decipher.update(ciphertext), decipher.final()])
}

export const hmacSign = (data: Uint8Array, key: Uint8Array, hash: 'sha256' | 'sha512' = 'sha256'): Buffer =>
  createHmac(hash, key).update(data).digest()

export const sha256 = (data: Uint8Array): Buffer => createHash('sha256').update(data).digest()

export const md5 = (data: Uint8Array): Buffer => createHash('md5').update(data).digest()

const ZERO_SALT = Buffer.alloc(32)

/** HKDF-SHA256. Node's `hkdfSync` is slower, as it creates a KeyObject per call, and every message needs this. */
export function hkdf(
  keyMaterial: Uint8Array,
  length: number,
  { salt = ZERO_SALT, info = '' }: { salt?: Uint8Array; info?: string } = {},
): Buffer {
  const key = hmacSign(keyMaterial, salt)
  const output = Buffer.allocUnsafe(length)
  let block: Uint8Array = Buffer.alloc(0)
  for (let at = 0, count = 1; at < length; at += block.length, count++) {
    block = createHmac('sha256', key)
      .update(block)
      .update(info)
      .update(Buffer.from([count]))
      .digest()
    output.set(block.subarray(0, length - at), at)
  }
  return output
}

/** A key derived from a message's own secret, for what refers to that message: a vote, a response, a reporting token. */
export const generateMsgSecretKey = (
  modificationType: string,
  messageId: string,
  sender: string,
  modifier: string,
  secret: Uint8Array,
): Buffer => hkdf(secret, 32, { info: messageId + sender + modifier + modificationType })

const PAIRING_CODE_ROUNDS = 2 << 16

/** PBKDF2, slow on purpose: the pairing code is short. */
export const derivePairingCodeKey = (pairingCode: string, salt: Uint8Array): Promise<Buffer> =>
  promisify(pbkdf2)(pairingCode, salt, PAIRING_CODE_ROUNDS, 32, 'sha256')
