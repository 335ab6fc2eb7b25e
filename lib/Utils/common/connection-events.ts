import type { EventEmitter, ZodadezEvent, ZodadezEventMap } from '../../Types/events'
import { connectionClosed, promiseTimeout } from './timing'

type Emitter = Pick<EventEmitter, 'on' | 'off'> & { destroyed?: AbortSignal }

/**
 * Returns a function that waits until `check` accepts a payload of the event. The wait rejects when the connection
 * closes or, if it began after the close event, when the emitter is destroyed; at once if it is destroyed already.
 */
export const bindWaitForEvent =
  <E extends ZodadezEvent>(ev: Emitter, event: E) =>
  (check: (payload: ZodadezEventMap[E]) => Promise<boolean | undefined>, timeoutMs?: number): Promise<void> => {
    // Captured here, as the event's stack would not show the caller
    const trace = connectionClosed()
    let stopListening = () => {}

    return promiseTimeout<void>(timeoutMs, (resolve, reject) => {
      const onClosed = () => reject(connectionClosed({ stack: trace.stack }))
      const onUpdate = ({ connection, lastDisconnect }: ZodadezEventMap['connection.update']) => {
        if (connection !== 'close') return
        if (lastDisconnect?.error) reject(lastDisconnect.error)
        else onClosed()
      }
      const onPayload = async (payload: ZodadezEventMap[E]) => {
        try {
          if (await check(payload)) resolve()
        } catch {
          // A check that throws counts as no match; keep waiting
        }
      }
      stopListening = () => {
        ev.off('connection.update', onUpdate)
        ev.off(event, onPayload)
        ev.destroyed?.removeEventListener('abort', onClosed)
      }
      ev.on('connection.update', onUpdate)
      ev.on(event, onPayload)
      ev.destroyed?.addEventListener('abort', onClosed)
    }).finally(() => stopListening())
  }

export const bindWaitForConnectionUpdate = (ev: Emitter) => bindWaitForEvent(ev, 'connection.update')
