import type { WAMessageKey } from '../../Types/message'

/** Who wrote a message, preferring the address that the receiving layer resolved. */
export function getKeyAuthor(key: WAMessageKey | null | undefined, meId = 'me'): string {
  if (key?.fromMe) return meId
  return key?.participantAlt || key?.remoteJidAlt || key?.participant || key?.remoteJid || ''
}

/** Is the account's phone a business app? */
export const isWABusinessPlatform = (platform: string | undefined): boolean =>
  platform === 'smbi' || platform === 'smba'

/** Removes the fields without a value from the record itself; null is a value. */
export function trimUndefined<T extends object>(record: T): T {
  for (const key of Object.keys(record) as (keyof T)[]) {
    if (record[key] === undefined) delete record[key]
  }
  return record
}

export const isStringNullOrEmpty = (value: unknown): value is null | undefined | '' =>
  value === null || value === undefined || value === ''

/** Does the value have such a member, and does the member hold anything? */
export const hasNonNullishProperty = <Name extends PropertyKey>(
  value: unknown,
  name: Name,
): value is Record<Name, NonNullable<unknown>> =>
  typeof value === 'object' && value !== null && (value as Record<Name, unknown>)[name] != null
