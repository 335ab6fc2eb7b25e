/*
 * Builds the two sides of a session behind one interface: ours runs the session code of this
 * directory, the other runs libsignal, so a test passes only if each can read what the other
 * wrote. One side's `publishKeys` feeds the other's `begin`; the messages from `encrypt` then go
 * to the peer's `decrypt`, and the first one read sets up the session there. Our side keeps its
 * record in serialised form, where a caller can inspect or replace it.
 */
import {
  PreKeyBundle,
  PreKeySignalMessage,
  ProtocolAddress,
  PublicKey,
  processPreKeyBundle,
  SignalMessage,
  signalDecrypt,
  signalDecryptPreKey,
  signalEncrypt,
} from '@signalapp/libsignal-client'
import { createSignalStore, toPublicKey } from '../../../dev/service/signal-store'
import type { CurveKeyPair } from '../../Types/auth'
import type { E2ESession } from '../../Types/signal'
import { Curve, generateSignalPubKey, signedKeyPair } from '../../Utils/common/crypto'
import {
  buildSession,
  decryptMessage,
  decryptPreKeyMessage,
  deserializeRecord,
  encryptMessage,
  PREKEY_TYPE,
  type SessionRecord,
  type SignalStorage,
  serializeRecord,
} from '.'

/** One side of a 1:1 session, for tests and benchmarks. */
export interface Party {
  /**
   * With `false` the bundle has no one-time pre-key, and the initial keys rest on three shared
   * secrets instead of four.
   */
  publishKeys(withPreKey?: boolean): E2ESession
  begin(keys: E2ESession): Promise<void>
  encrypt(text: string): Promise<Sent>
  decrypt(sent: Sent): Promise<string>
}

/**
 * `type` picks the reader for `body`: a pre-key message can open a session, any other needs an
 * existing one.
 */
export interface Sent {
  type: number
  body: Uint8Array
}

export interface OurParty extends Party {
  /** Its serialised session record for the other party. */
  stored?: Uint8Array
  /**
   * Parses `stored` at each call; it must be set, which `loadSession` checks first.
   */
  record(): SessionRecord
}

const PEER = 'peer.0'

export function ourParty(): OurParty {
  const identity = Curve.generateKeyPair()
  const signedPreKey = signedKeyPair(identity, 3)
  const preKeys = new Map<number, CurveKeyPair>()
  const registrationId = 1234
  let lastPreKeyId = 0

  // The address is ignored, so there is a single record: whoever writes to this party is the same
  // peer to it, even with another identity key.
  const storage: SignalStorage = {
    loadSession: async () => (party.stored ? party.record() : null),
    async storeSession(_, record) {
      party.stored = serializeRecord(record)
    },
    loadPreKey: async id => preKeys.get(id),
    // Deletion is what makes a one-time pre-key single-use: a later `loadPreKey` for the id gives
    // `undefined`.
    removePreKey: async id => void preKeys.delete(id),
    loadSignedPreKey: async () => signedPreKey.keyPair,
    saveIdentity: async () => {},
    getOurIdentity: () => identity,
    getOurRegistrationId: () => registrationId,
  }

  const party: OurParty = {
    record: () => deserializeRecord(party.stored!),
    publishKeys(withPreKey = true) {
      const preKey = Curve.generateKeyPair()
      // Ids count up from 1. Without a pre-key the counter stays put and the new pair is dropped.
      if (withPreKey) preKeys.set(++lastPreKeyId, preKey)
      return {
        registrationId,
        identityKey: generateSignalPubKey(identity.public),
        signedPreKey: {
          keyId: signedPreKey.keyId,
          publicKey: generateSignalPubKey(signedPreKey.keyPair.public),
          signature: signedPreKey.signature,
        },
        preKey: withPreKey ? { keyId: lastPreKeyId, publicKey: generateSignalPubKey(preKey.public) } : undefined,
      }
    },
    begin: keys => buildSession(storage, PEER, keys),
    encrypt: text => encryptMessage(storage, PEER, Buffer.from(text)),
    async decrypt({ type, body }) {
      const decrypt = type === PREKEY_TYPE ? decryptPreKeyMessage : decryptMessage
      return Buffer.from(await decrypt(storage, PEER, body)).toString()
    },
  }
  return party
}

/** A party backed by an independent Signal library. */
export function theirParty(): Party {
  const { sessions, identities, preKeys, signedPreKeys, takeKeyBundle } = createSignalStore()
  const peer = ProtocolAddress.new('peer', 1)
  const published = ({ id, key }: { id: number; key: Uint8Array }) => ({
    keyId: id,
    publicKey: toPublicKey(key).serialize(),
  })
  const received = (key: Uint8Array) => PublicKey.deserialize(Buffer.from(key))

  return {
    publishKeys(withPreKey = true) {
      const { registrationId, identityKey, signedPreKey, preKey } = takeKeyBundle()
      return {
        registrationId,
        identityKey: toPublicKey(identityKey).serialize(),
        signedPreKey: { ...published(signedPreKey), signature: signedPreKey.signature },
        preKey: withPreKey && preKey ? published(preKey) : undefined,
      }
    },
    begin({ registrationId, identityKey, signedPreKey, preKey }) {
      // The 1 is the device id, as in `peer`. The pre-key's id and key are both null when the
      // bundle has none.
      const bundle = PreKeyBundle.new(
        registrationId,
        1,
        preKey?.keyId ?? null,
        preKey ? received(preKey.publicKey) : null,
        signedPreKey.keyId,
        received(signedPreKey.publicKey),
        Buffer.from(signedPreKey.signature),
        received(identityKey),
      )
      return processPreKeyBundle(bundle, peer, sessions, identities)
    },
    async encrypt(text) {
      const message = await signalEncrypt(Buffer.from(text), peer, sessions, identities)
      return { type: message.type(), body: message.serialize() }
    },
    async decrypt({ type, body }) {
      const bytes = Buffer.from(body)
      // Only a pre-key message needs the two pre-key stores, from which the library takes the
      // private keys that the message names.
      const plaintext =
        type === PREKEY_TYPE
          ? signalDecryptPreKey(
              PreKeySignalMessage.deserialize(bytes),
              peer,
              sessions,
              identities,
              preKeys,
              signedPreKeys,
            )
          : signalDecrypt(SignalMessage.deserialize(bytes), peer, sessions, identities)
      return (await plaintext).toString()
    },
  }
}
