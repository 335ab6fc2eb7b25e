import type { WAMessageKey } from '../../Types/message'
import { isJidBroadcast, isJidGroup } from '../../WABinary/jid-utils'

/** The author's JID, preferring the alternate one (LID or PN) where the key has it. */
export function getKeyAuthor(key: WAMessageKey | null | undefined, meId = 'me'): string {
  if (key?.fromMe) return meId
  return key?.participantAlt || key?.remoteJidAlt || key?.participant || key?.remoteJid || ''
}

/** Every JID that the key has for its author (PN and LID). The author of our own messages is "me". */
export function getAuthorJids(key: WAMessageKey | null | undefined): string[] {
  if (key?.fromMe) return ['me']
  const { remoteJid, remoteJidAlt, participant, participantAlt } = key ?? {}
  // All members share the group's JID, and all readers that of a broadcast
  const chat = isJidGroup(remoteJid) ? [] : [remoteJidAlt, isJidBroadcast(remoteJid) ? undefined : remoteJid]
  return [participantAlt, participant, ...chat].filter(jid => !!jid) as string[]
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
