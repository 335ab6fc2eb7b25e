import { randomBytes } from 'node:crypto'
import type { AuthenticationCreds } from '../../Types/auth'
import { DisconnectReason } from '../../Types/connection'
import { StatusError } from '../../Types/status-error'
import { Curve, signedKeyPair } from '../common/crypto'

/** Credentials for a new, unpaired device. */
export function initAuthCreds(): AuthenticationCreds {
  const identityKey = Curve.generateKeyPair()
  return {
    noiseKey: Curve.generateKeyPair(),
    pairingEphemeralKeyPair: Curve.generateKeyPair(),
    signedIdentityKey: identityKey,
    signedPreKey: signedKeyPair(identityKey, 1),
    registrationId: generateRegistrationId(),
    advSecretKey: randomBytes(32).toString('base64'),
    processedHistoryMessages: [],
    nextPreKeyId: 1,
    firstUnuploadedPreKeyId: 1,
    accountSyncCounter: 0,
    accountSettings: { unarchiveChats: false },
    registered: false,
  }
}

/** 14 uniformly random bits. */
export const generateRegistrationId = (): number => randomBytes(2).readUInt16BE() & 0x3fff

/** Our own device JID. Throws 401 before pairing. */
export function assertMeId(creds: Pick<AuthenticationCreds, 'me'>): string {
  if (creds.me?.id) return creds.me.id
  throw new StatusError('Cannot proceed: socket is not authenticated yet (creds.me.id is missing)', {
    statusCode: DisconnectReason.loggedOut,
  })
}
