import { StatusError } from '../../Types/status-error'

/** After this many failed attempts a resync parks a collection (its key is missing) or gives up on it. */
export const MAX_SYNC_ATTEMPTS = 2

/** The phone has not shared this key yet. The operation can be retried once it has. */
export const missingKey = (message: string, about?: object): StatusError =>
  new StatusError(message, { data: { isMissingKey: true, ...about } })

export const isMissingKeyError = (error: unknown): boolean =>
  (error as { data?: { isMissingKey?: unknown } } | undefined)?.data?.isMissingKey === true

/** A TypeError means a malformed record, which a retry would not change. */
export const isAppStateSyncIrrecoverable = (error: unknown, attempts: number): boolean =>
  attempts >= MAX_SYNC_ATTEMPTS || error instanceof TypeError

/** The schema makes every field optional; the protocol does not. */
export function required<T>(field: T | null | undefined, name: string): T {
  if (field == null) throw new TypeError(`An app-state record lacks its ${name}`)
  return field
}
