import { createCipheriv, createDecipheriv, hkdfSync, pbkdf2, randomBytes } from 'node:crypto'
import { promisify } from 'node:util'
import type { PrivateKey } from '@signalapp/libsignal-client'
import type { BinaryNode } from '../../lib/WABinary'
import type { AwaitableList } from './awaitable-list'
import { readBytes } from './key-bundle'
import { agree, generateAgreementKeys, publicBytes } from './noise'
import { toPublicKey } from './signal-store'

/** The phone's channel to a new device that shows a pairing code. */
export interface CodeExchange {
  /** The device's ephemeral public key, encrypted with a key derived from the code. */
  wrappedKey: Uint8Array
  /** Sends the phone's keys to the device. */
  sendPhoneKeys(content: BinaryNode[]): void
  /** The device's `companion_finish` nodes. */
  answers: AwaitableList<BinaryNode>
}

/** The phone's side of pairing by code: agrees with the device on the secret for the device identity's HMAC. */
export async function agreeByCode(
  code: string,
  { wrappedKey, sendPhoneKeys, answers }: CodeExchange,
  phoneKey: PrivateKey,
): Promise<{ identityKey: Uint8Array; secret: Buffer }> {
  const ephemeral = generateAgreementKeys()
  const phoneIdentity = phoneKey.getPublicKey().getPublicKeyBytes()
  sendPhoneKeys([
    node('link_code_pairing_wrapped_primary_ephemeral_pub', await wrap(publicBytes(ephemeral), code)),
    node('primary_identity_pub', phoneIdentity),
  ])
  const answer = (await answers.untilCount(answers.all.length + 1)).at(-1)

  const sharedKey = agree(ephemeral, await unwrap(wrappedKey, code))
  const identityKey = readBytes(answer, 'companion_identity_public')
  const bundle = openBundle(readBytes(answer, 'link_code_pairing_wrapped_key_bundle'), sharedKey)
  if (!bundle.subarray(0, 64).equals(Buffer.concat([identityKey, phoneIdentity]))) {
    throw new Error('the new device has sealed other keys than it names')
  }
  const sharedIdentityKey = phoneKey.agree(toPublicKey(identityKey))
  const agreed = Buffer.concat([sharedKey, sharedIdentityKey, bundle.subarray(64)])
  return { identityKey, secret: Buffer.from(hkdfSync('sha256', agreed, '', 'adv_secret', 32)) }
}

const node = (tag: string, content: Uint8Array): BinaryNode => ({ tag, attrs: {}, content })

const keyFromCode = (code: string, salt: Uint8Array) => promisify(pbkdf2)(code, salt, 131_072, 32, 'sha256')

/** Layout: salt, CTR IV, then the key, encrypted under PBKDF2 of the code. */
async function wrap(key: Uint8Array, code: string): Promise<Buffer> {
  const salt = randomBytes(32)
  const counter = randomBytes(16)
  const cipher = createCipheriv('aes-256-ctr', await keyFromCode(code, salt), counter)
  return Buffer.concat([salt, counter, cipher.update(key)])
}

async function unwrap(wrapped: Uint8Array, code: string): Promise<Buffer> {
  const key = await keyFromCode(code, wrapped.subarray(0, 32))
  return createDecipheriv('aes-256-ctr', key, wrapped.subarray(32, 48)).update(wrapped.subarray(48))
}

/** Layout: salt, IV, ciphertext, GCM tag. Throws when a wrong code was typed on the phone. */
function openBundle(sealed: Uint8Array, sharedKey: Uint8Array): Buffer {
  const info = 'link_code_pairing_key_bundle_encryption_key'
  const key = Buffer.from(hkdfSync('sha256', sharedKey, sealed.subarray(0, 32), info, 32))
  const decipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(32, 44), { authTagLength: 16 })
  decipher.setAuthTag(sealed.subarray(-16))
  return Buffer.concat([decipher.update(sealed.subarray(44, -16)), decipher.final()])
}
