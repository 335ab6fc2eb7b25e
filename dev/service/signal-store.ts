/*
 * Keeps the key material of one simulated device in memory, behind the store interfaces that the
 * Signal library calls during encryption and decryption. One identity key ties the stores
 * together: it signs the signed pre-key and is handed out in key bundles. A peer starts a session
 * from such a bundle, and the library then looks up the matching private keys here by id. The
 * functions for public keys convert between the bare form used in stanzas and the library's own.
 */
import {
  IdentityKeyPair,
  IdentityKeyStore,
  PreKeyRecord,
  PreKeyStore,
  PrivateKey,
  type ProtocolAddress,
  PublicKey,
  type SessionRecord,
  SessionStore,
  SignedPreKeyRecord,
  SignedPreKeyStore,
} from '@signalapp/libsignal-client'
import type { KeyBundle } from './devices'

/** A simulated device's keys and sessions, in the four stores that the Signal library needs. */
export interface SignalStore {
  identity: IdentityKeyPair
  sessions: SessionStore
  identities: IdentityKeyStore
  preKeys: PreKeyStore
  signedPreKeys: SignedPreKeyStore
  /** A key bundle with a newly generated one-time pre-key. */
  takeKeyBundle(): KeyBundle
  /** Drops all sessions, as on a restored phone. */
  forgetSessions(): void
}

const SIGNED_PRE_KEY_ID = 1

export function createSignalStore(): SignalStore {
  const identity = IdentityKeyPair.generate()
  // Gives 1 to 16380, so never zero.
  const registrationId = 1 + Math.floor(Math.random() * 16380)
  const preKeys = new PreKeys()
  const signedPreKeys = new SignedPreKeys(identity.privateKey)

  return {
    identity,
    sessions: new Sessions(),
    identities: new Identities(identity.privateKey, registrationId),
    preKeys,
    signedPreKeys,
    // Each call creates and stores another one-time pre-key, while the identity and the signed
    // pre-key stay the same.
    takeKeyBundle() {
      const preKey = preKeys.make()
      const signed = signedPreKeys.current
      return {
        registrationId,
        identityKey: identity.publicKey.getPublicKeyBytes(),
        signedPreKey: {
          id: signed.id(),
          key: signed.publicKey().getPublicKeyBytes(),
          signature: signed.signature(),
        },
        preKey: { id: preKey.id(), key: preKey.publicKey().getPublicKeyBytes() },
      }
    },
    forgetSessions() {
      // The store is replaced through `this`, so call this as a method of the store, and read
      // `sessions` afresh for each use: a saved reference would keep the old sessions. Known
      // identities and pre-keys survive.
      this.sessions = new Sessions()
    },
  }
}

/** In stanzas, public keys lack their type byte. */
export const toPublicKey = (key: Uint8Array): PublicKey => PublicKey.deserialize(Buffer.from([5, ...key]))

/** Throws unless the signed pre-key is signed with the identity key. */
export function checkSignedPreKey({
  identityKey,
  signedPreKey,
}: Pick<KeyBundle, 'identityKey' | 'signedPreKey'>): void {
  // The signature covers the key with its type byte, as in the constructor of `SignedPreKeys`.
  // Verifying the bare bytes from the stanza would fail.
  const signed = toPublicKey(signedPreKey.key).serialize()
  if (!toPublicKey(identityKey).verify(signed, Buffer.from(signedPreKey.signature))) {
    throw new Error('a signed pre-key with a wrong signature')
  }
}

/**
 * Sessions and identities are kept per device, not per user: device 7 of user 1 is "1.7", and its
 * phone "1.0".
 */
const textOf = (address: ProtocolAddress) => `${address.name()}.${address.deviceId()}`

class Sessions extends SessionStore {
  readonly #records = new Map<string, SessionRecord>()

  async saveSession(address: ProtocolAddress, record: SessionRecord) {
    this.#records.set(textOf(address), record)
  }
  async getSession(address: ProtocolAddress) {
    return this.#records.get(textOf(address)) ?? null
  }
  async getExistingSessions(addresses: ProtocolAddress[]) {
    // Addresses without a session are left out, so the result can be shorter than the input.
    return addresses.flatMap(address => this.#records.get(textOf(address)) ?? [])
  }
}

/** Trusts every identity, as phones do: they only notify the user of a change. */
class Identities extends IdentityKeyStore {
  readonly #known = new Map<string, PublicKey>()

  constructor(
    readonly ownKey: PrivateKey,
    readonly registrationId: number,
  ) {
    super()
  }
  async getIdentityKey() {
    return this.ownKey
  }
  async getLocalRegistrationId() {
    return this.registrationId
  }
  async saveIdentity(address: ProtocolAddress, key: PublicKey) {
    const known = this.#known.get(textOf(address))
    this.#known.set(textOf(address), key)
    // True only if a different key was replaced; a first key or the same key again gives false.
    return known !== undefined && known.compare(key) !== 0
  }
  async isTrustedIdentity() {
    return true
  }
  async getIdentity(address: ProtocolAddress) {
    // `SimulatedDevice` reads the sender's key here after decrypting a pre-key message, to check
    // the device identity against it.
    return this.#known.get(textOf(address)) ?? null
  }
}

/** One-time pre-keys: the library removes each after use. */
class PreKeys extends PreKeyStore {
  readonly #records = new Map<number, PreKeyRecord>()
  #lastId = 0

  make(): PreKeyRecord {
    const key = PrivateKey.generate()
    // Ids count up from 1. The record is stored before its public half is handed out, because the
    // first message of the new session names it by id.
    const record = PreKeyRecord.new(++this.#lastId, key.getPublicKey(), key)
    this.#records.set(this.#lastId, record)
    return record
  }
  async savePreKey(id: number, record: PreKeyRecord) {
    this.#records.set(id, record)
  }
  async getPreKey(id: number) {
    const record = this.#records.get(id)
    // Also reached when a new session names a pre-key that was already used and removed.
    if (!record) throw new Error(`no pre-key ${id}`)
    return record
  }
  async removePreKey(id: number) {
    this.#records.delete(id)
  }
}

class SignedPreKeys extends SignedPreKeyStore {
  readonly current: SignedPreKeyRecord

  constructor(identityKey: PrivateKey) {
    super()
    const key = PrivateKey.generate()
    const signature = identityKey.sign(key.getPublicKey().serialize())
    this.current = SignedPreKeyRecord.new(SIGNED_PRE_KEY_ID, Date.now(), key.getPublicKey(), key, signature)
  }
  async saveSignedPreKey() {
    throw new Error('a simulated device keeps its signed pre-key')
  }
  async getSignedPreKey(id: number) {
    // There is a single signed pre-key for the device's lifetime, so any id but that of `current`
    // is an error.
    if (id !== this.current.id()) throw new Error(`no signed pre-key ${id}`)
    return this.current
  }
}
