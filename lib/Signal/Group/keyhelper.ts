/*
 * Makes the random parts of a sender key: 32 secret bytes, a numeric id and a signing pair.
 */
import { randomBytes, randomInt } from 'node:crypto'
import type { CurveKeyPair } from '../../Types/auth'
import { Curve, generateSignalPubKey } from '../../Utils/common/crypto'

export const generateSenderKey = (): Buffer => randomBytes(32)

/**
 * The bound is exclusive: ids run from 0 to 2147483646.
 */
export const generateSenderKeyId = (): number => randomInt(2147483647)

/** The public key has its type byte. */
export function generateSenderSigningKey(): CurveKeyPair {
  const pair = Curve.generateKeyPair()
  return { public: generateSignalPubKey(pair.public), private: pair.private }
}
