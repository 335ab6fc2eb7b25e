import type { CurveKeyPair } from '../../Types/auth'
import type { E2ESession, StepBudget } from '../../Types/signal'
import { generateSignalPubKey } from '../../Utils/common/crypto'
import { NO_SESSION_ERROR_TEXT } from '../../Utils/incoming/stanza-errors'
import { makeStepBudget } from '../../Utils/keys/step-budget'
import {
  type PreKeyMessage,
  readPreKeyMessage,
  readSignalMessage,
  type SignalMessage,
  writePreKeyMessage,
} from './messages'
import { decryptInSession, encryptInSession, equalBytes, hasChain, type Session } from './ratchet'
import { findSession, type SessionRecord, sessionsOf, setOpenSession } from './record'
import { acceptSession, initiateSession, isSameBaseKey } from './x3dh'

/**
 * The store for keys and sessions. An id is a device's Signal address as a string. The caller of an operation holds the
 * lock on that device's record; the updated record is stored before the operation returns.
 */
export interface SignalStorage {
  loadSession(id: string): Promise<SessionRecord | null>
  storeSession(id: string, record: SessionRecord): Promise<void>
  loadPreKey(keyId: number): Promise<CurveKeyPair | null | undefined>
  removePreKey(keyId: number): Promise<void>
  loadSignedPreKey(keyId: number): Promise<CurveKeyPair>
  /** Called once the peer has proved that it holds this key. Every identity is trusted. */
  saveIdentity(id: string, identityKey: Uint8Array): Promise<void>
  getOurIdentity(): CurveKeyPair
  getOurRegistrationId(): number
}

/** The message type of a pre-key message. */
export const PREKEY_TYPE = 3
const WHISPER_TYPE = 2

const NO_SESSIONS: SessionRecord = { closed: [] }

/** Opens a new session with a device from its key bundle. */
export async function buildSession(storage: SignalStorage, id: string, keys: E2ESession): Promise<void> {
  const session = initiateSession(storage.getOurIdentity(), keys)
  const record = (await storage.loadSession(id)) ?? NO_SESSIONS
  await storage.storeSession(id, setOpenSession(record, session))
}

export async function encryptMessage(
  storage: SignalStorage,
  id: string,
  plaintext: Uint8Array,
): Promise<{ type: number; body: Uint8Array }> {
  const record = await storage.loadSession(id)
  if (!record?.open) throw new Error(NO_SESSION_ERROR_TEXT)
  const identityKey = ourIdentityKey(storage)
  const { session, message } = encryptInSession(record.open, identityKey, plaintext)
  await storage.storeSession(id, setOpenSession(record, session))

  const { pending, baseKey } = session
  if (!pending) return { type: WHISPER_TYPE, body: message }
  const registrationId = storage.getOurRegistrationId()
  return { type: PREKEY_TYPE, body: writePreKeyMessage({ ...pending, registrationId, baseKey, identityKey, message }) }
}

export async function decryptMessage(
  storage: SignalStorage,
  id: string,
  bytes: Uint8Array,
  budget = makeStepBudget(),
): Promise<Uint8Array> {
  const record = await storage.loadSession(id)
  if (!record) throw new Error(NO_SESSION_ERROR_TEXT)
  const { session, plaintext } = await decryptInRecord(
    record,
    ourIdentityKey(storage),
    readSignalMessage(bytes),
    budget,
  )
  await storage.storeSession(id, setOpenSession(record, session))
  return plaintext
}

export async function decryptPreKeyMessage(
  storage: SignalStorage,
  id: string,
  bytes: Uint8Array,
  budget = makeStepBudget(),
): Promise<Uint8Array> {
  const message = readPreKeyMessage(bytes)
  const record = (await storage.loadSession(id)) ?? NO_SESSIONS
  // The peer sends pre-key messages until we reply, and the first one has consumed the one-time pre-key
  const known = findSession(
    record,
    ({ baseKey, identityKey }) =>
      equalBytes(identityKey, message.identityKey) && isSameBaseKey(baseKey, message.baseKey),
  )
  const before = known ?? (await acceptWithOurKeys(storage, message))
  const inner = readSignalMessage(message.message)
  const { session, plaintext } = await decryptInSession(before, ourIdentityKey(storage), inner, budget)
  await storage.storeSession(id, setOpenSession(record, session))
  await storage.saveIdentity(id, session.identityKey)
  if (!known && message.preKeyId !== undefined) await storage.removePreKey(message.preKeyId)
  return plaintext
}

async function acceptWithOurKeys(storage: SignalStorage, message: PreKeyMessage): Promise<Session> {
  const signedPreKey = await storage.loadSignedPreKey(message.signedPreKeyId)
  if (message.preKeyId === undefined) return acceptSession(message, storage.getOurIdentity(), signedPreKey)
  const preKey = await storage.loadPreKey(message.preKeyId)
  if (!preKey) throw new Error('Invalid pre-key id')
  return acceptSession(message, storage.getOurIdentity(), signedPreKey, preKey)
}

/** Tries closed sessions too: the peer may have sent before it knew of the open one, or have started its own. */
async function decryptInRecord(
  record: SessionRecord,
  ourIdentityKey: Uint8Array,
  message: SignalMessage,
  budget: StepBudget,
) {
  const known = findSession(record, session => hasChain(session, message))
  if (known) return decryptInSession(known, ourIdentityKey, message, budget)

  let failure: unknown
  for (const session of sessionsOf(record)) {
    try {
      return await decryptInSession(session, ourIdentityKey, message, budget)
    } catch (error) {
      failure ??= error
    }
  }
  throw failure ?? new Error(NO_SESSION_ERROR_TEXT)
}

const ourIdentityKey = (storage: SignalStorage): Uint8Array => generateSignalPubKey(storage.getOurIdentity().public)
