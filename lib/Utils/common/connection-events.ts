import type { EventEmitter, ZodadezEvent, ZodadezEventMap } from '../../Types/events'
import { connectionClosed } from './timing'
import { abortableWait } from './waiting'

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
    return abortableWait<void>(ev.destroyed, timeoutMs, (resolve, reject) => {
      const onUpdate = ({ connection, lastDisconnect }: ZodadezEventMap['connection.update']) => {
        if (connection === 'close') reject(lastDisconnect?.error ?? connectionClosed({ stack: trace.stack }))
      }
      const onPayload = async (payload: ZodadezEventMap[E]) => {
        try {
          if (await check(payload)) resolve()
        } catch {
          // A check that throws counts as no match; keep waiting
        }
      }
      ev.on('connection.update', onUpdate)
      ev.on(event, onPayload)
      return () => {
        ev.off('connection.update', onUpdate)
        ev.off(event, onPayload)
      }
    })
  }

export const bindWaitForConnectionUpdate = (ev: Emitter) => bindWaitForEvent(ev, 'connection.update')
