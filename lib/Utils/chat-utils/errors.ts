import { StatusError } from '../../Types/status-error'

/** After so many failed passes a resync parks a collection or gives it up. */
export const MAX_SYNC_ATTEMPTS = 2

/** The phone has not shared this key yet. Once it has, what failed can be read. */
export const missingKey = (message: string, about?: object): StatusError =>
  new StatusError(message, { data: { isMissingKey: true, ...about } })

export const isMissingKeyError = (error: unknown): boolean =>
  (error as { data?: { isMissingKey?: unknown } } | undefined)?.data?.isMissingKey === true

/** A TypeError stands for a malformed record, which would be the same at the next attempt. */
export const isAppStateSyncIrrecoverable = (error: unknown, attempts: number): boolean =>
  attempts >= MAX_SYNC_ATTEMPTS || error instanceof TypeError

/** The schema makes every field optional; the protocol does not. */
export function required<T>(field: T | null | undefined, name: string): T {
  if (field == null) throw new TypeError(`An app-state record lacks its ${name}`)
  return field
}
