import { createHash, randomBytes } from 'node:crypto'
import { LEGACY_USER_SERVER } from '../../Defaults/settings'
import { jidDecode } from '../../WABinary/jid-utils'

const MESSAGE_ID_PREFIX = '3EB0'

/** A message id of 40 characters: the prefix and 18 random bytes. */
export const generateMessageID = (): string => MESSAGE_ID_PREFIX + randomBytes(18).toString('hex').toUpperCase()

/** A message id of 22 characters: the prefix and a hash of the time, our own user and 16 random bytes. */
export function generateMessageIDV2(userId?: string): string {
  const seed = Buffer.alloc(44)
  seed.writeBigUInt64BE(BigInt(Math.floor(Date.now() / 1000)))
  const user = jidDecode(userId)?.user
  if (user) Buffer.from(`${user}@${LEGACY_USER_SERVER}`).copy(seed, 8)
  randomBytes(16).copy(seed, 28)
  return MESSAGE_ID_PREFIX + createHash('sha256').update(seed).digest('hex').slice(0, 18).toUpperCase()
}

/** The random prefix of all request ids of one connection; a counter follows. */
export function generateMdTagPrefix(): string {
  const random = randomBytes(4)
  return `${random.readUInt16BE(0)}.${random.readUInt16BE(2)}-`
}

/** Tells the service which devices a message was encrypted for. Sorts `participants` in place. */
export function generateParticipantHashV2(participants: string[]): string {
  const digest = createHash('sha256').update(participants.sort().join('')).digest('base64')
  return `2:${digest.slice(0, 6)}`
}

/** Each platform has its own message id format. The first match wins. */
const ID_FORMATS = [
  [/^3A.{18}$/, 'ios'],
  [/^3E.{20}$/, 'web'],
  [/^(.{21}|.{32})$/, 'android'],
  [/^3F|^.{18}$/, 'desktop'],
] as const

/** Guesses the sender's platform from a message id. */
export const getDevice = (messageId: string) => ID_FORMATS.find(([format]) => format.test(messageId))?.[1] ?? 'unknown'
