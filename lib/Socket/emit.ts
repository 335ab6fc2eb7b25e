import type { EventEmitter, ZodadezEvent, ZodadezEventMap } from '../Types/events'

interface Emitting {
  ev: EventEmitter
  onUnexpectedError(error: unknown, context: string): void
}

/** Emits an event. A listener's exception is reported instead of thrown. */
export function emit<E extends ZodadezEvent>(
  { ev, onUnexpectedError }: Emitting,
  event: E,
  payload: ZodadezEventMap[E],
): void {
  try {
    ev.emit(event, payload)
  } catch (error) {
    onUnexpectedError(error, `listener of ${event}`)
  }
}
