import type { ZodadezEvent, ZodadezEventMap } from '../Types/events'
import type { CoreSocket } from './core'

/** Tells the outer layers and the app. What their listeners throw is reported and stops nothing. */
export function emit<E extends ZodadezEvent>(
  { ev, onUnexpectedError }: Pick<CoreSocket, 'ev' | 'onUnexpectedError'>,
  event: E,
  payload: ZodadezEventMap[E],
): void {
  try {
    ev.emit(event, payload)
  } catch (error) {
    onUnexpectedError(error, `listener of ${event}`)
  }
}
