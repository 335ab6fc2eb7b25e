import type { EventEmitter, ZodadezEvent, ZodadezEventMap } from '../Types/events'

interface Reporting {
  onUnexpectedError(error: unknown, context: string): void
}

/** Runs `work`, reporting a synchronous exception instead of throwing it. */
export function reportErrors({ onUnexpectedError }: Reporting, context: string, work: () => unknown): void {
  try {
    work()
  } catch (error) {
    onUnexpectedError(error, context)
  }
}

/** Emits an event. A listener's exception is reported instead of thrown. */
export const emit = <E extends ZodadezEvent>(
  socket: Reporting & { ev: EventEmitter },
  event: E,
  payload: ZodadezEventMap[E],
): void => reportErrors(socket, `listener of ${event}`, () => socket.ev.emit(event, payload))
