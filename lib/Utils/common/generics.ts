import type { WAMessageKey } from '../../Types/message'

/** The author's JID, preferring the alternate one (LID or PN) where the key has it. */
export function getKeyAuthor(key: WAMessageKey | null | undefined, meId = 'me'): string {
  if (key?.fromMe) return meId
  return key?.participantAlt || key?.remoteJidAlt || key?.participant || key?.remoteJid || ''
}

/** True if the account's phone runs the business app. */
export const isWABusinessPlatform = (platform: string | undefined): boolean =>
  platform === 'smbi' || platform === 'smba'

/** Deletes the `undefined` properties in place; `null` stays. */
export function trimUndefined<T extends object>(record: T): T {
  for (const key of Object.keys(record) as (keyof T)[]) {
    if (record[key] === undefined) delete record[key]
  }
  return record
}

export const isStringNullOrEmpty = (value: unknown): value is null | undefined | '' =>
  value === null || value === undefined || value === ''

export const hasNonNullishProperty = <Name extends PropertyKey>(
  value: unknown,
  name: Name,
): value is Record<Name, NonNullable<unknown>> =>
  typeof value === 'object' && value !== null && (value as Record<Name, unknown>)[name] != null
