import { setMaxListeners } from 'node:events'
import type { EventEmitter, ZodadezEvent, ZodadezEventMap } from '../../Types/events'
import type { Logger } from '../../Types/logger'
import { connectionClosed } from '../common/timing'
import {
  append,
  BUFFERABLE_EVENT,
  type BufferableEvent,
  consolidateEvents,
  makeBufferData,
} from './event-consolidation'

/** The longest that events stay buffered when nobody flushes. */
const BUFFER_TIMEOUT_MS = 30_000
/** The delay before the flush, once no buffered function is running. A further call does not restart it. */
const DEBOUNCE_MS = 100
const MAX_HISTORY_CACHE_SIZE = 10_000
const LISTENER_FAILED = 'a listener of an event failed'

type EventMap = Partial<ZodadezEventMap>
type Listener = (payload: never) => void
export type EventBatchHandler = (events: EventMap) => void | Promise<void>

/** The socket's emitter. While it buffers, a burst of related events is merged into one of each kind. */
export interface EventBuffer extends Omit<EventEmitter, 'removeAllListeners'> {
  /** Without an event name, it also removes the `process` handlers, and later `on` calls have no effect. */
  removeAllListeners(event?: ZodadezEvent): void
  /** Calls the handler with each batch of events as a whole. Returns a function that unsubscribes it. */
  process(handler: EventBatchHandler): () => void
  isBuffering(): boolean
  buffer(): void
  /** Emits what is buffered and ends buffering, whoever began it. Returns false if it was not buffering. */
  flush(): boolean
  createBufferedFunction<A extends unknown[], T>(work: (...args: A) => Promise<T>): (...args: A) => Promise<T>
  destroy(): void
  /** Aborted by `destroy`: no event follows. */
  readonly destroyed: AbortSignal
}

export function makeEventBuffer(logger: Logger): EventBuffer {
  const listeners = new Map<string, Listener[]>()
  const historyCache = new Set<string>()
  let handlers: EventBatchHandler[] = []
  let acceptsListeners = true
  const destruction = new AbortController()
  const { signal: destroyed } = destruction
  setMaxListeners(0, destroyed)

  let data = makeBufferData()
  let buffering = false
  let bufferCount = 0
  let safetyTimer: NodeJS.Timeout | undefined
  let debounceTimer: NodeJS.Timeout | undefined

  /** Calls all listeners, even if one throws; the first error is rethrown at the end, the others are logged. */
  function deliver(events: EventMap): void {
    const failures: unknown[] = []
    for (const [event, payload] of Object.entries(events)) {
      for (const listener of [...(listeners.get(event) ?? [])]) {
        try {
          const outcome: unknown = listener(payload as never)
          if (outcome instanceof Promise) outcome.catch(err => logger.error({ err }, LISTENER_FAILED))
        } catch (error) {
          failures.push(error)
        }
      }
    }
    for (const handler of handlers) runHandler(handler, events)
    const [first, ...others] = failures
    for (const err of others) logger.error({ err }, LISTENER_FAILED)
    if (failures.length) throw first
  }

  async function runHandler(handler: EventBatchHandler, events: EventMap): Promise<void> {
    try {
      await handler(events)
    } catch (err) {
      logger.error({ err }, 'a handler of all events failed')
    }
  }

  function buffer(): void {
    if (destroyed.aborted) return
    if (!buffering) {
      logger.debug('Event buffer activated')
      buffering = true
      bufferCount = 0
      safetyTimer = setTimeout(() => {
        logger.warn('Buffer timeout reached, auto-flushing')
        flushOnTimer()
      }, BUFFER_TIMEOUT_MS)
    }
    bufferCount++
  }

  function stopBuffering(): void {
    buffering = false
    bufferCount = 0
    clearTimeout(safetyTimer)
    clearTimeout(debounceTimer)
    debounceTimer = undefined
  }

  function flush(): boolean {
    if (!buffering) return false
    logger.debug({ bufferCount }, 'Flushing event buffer')
    stopBuffering()
    if (historyCache.size > MAX_HISTORY_CACHE_SIZE) {
      logger.debug({ cacheSize: historyCache.size }, 'Clearing history cache')
      historyCache.clear()
    }

    // Swap in a fresh buffer before delivering the old one: listeners may emit
    const held = data
    data = makeBufferData()
    data.waitingChatUpdates = held.waitingChatUpdates
    logger.trace({ conditionalChatUpdatesLeft: data.waitingChatUpdates.size }, 'released buffered events')
    const events = consolidateEvents(held)
    if (Object.keys(events).length) deliver(events)
    return true
  }

  function flushOnTimer(): void {
    try {
      flush()
    } catch (err) {
      logger.error({ err }, LISTENER_FAILED)
    }
  }

  /** The buffer holds upserts of one type at a time. Removes and returns those of another type, to be emitted first. */
  function takeOtherUpserts(type: string): EventMap | undefined {
    const bufferedType = data.messageUpserts.values().next().value?.type
    if (!bufferedType || bufferedType === type) return undefined
    const upserts = [...data.messageUpserts.values()]
    logger.debug({ bufferedType, newType: type }, 'messages.upsert type mismatch, emitting buffered messages')
    data.messageUpserts.clear()
    return { 'messages.upsert': { messages: upserts.map(({ message }) => message), type: bufferedType } }
  }

  function removeAllListeners(event?: ZodadezEvent): void {
    if (event) {
      listeners.delete(event)
      return
    }
    listeners.clear()
    handlers = []
    acceptsListeners = false
  }

  return {
    emit(event, payload) {
      if (!buffering || !isBufferable(event)) {
        deliver({ [event]: payload })
        return acceptsListeners || handlers.length > 0
      }
      const { type } = payload as ZodadezEventMap['messages.upsert']
      const others = event === 'messages.upsert' && takeOtherUpserts(type)
      try {
        append(data, historyCache, event as BufferableEvent, payload as never, logger)
      } finally {
        if (others) deliver(others)
      }
      return true
    },

    on(event, listener) {
      // Fail fast, or the caller would wait for an event that can no longer come
      if (destroyed.aborted) throw connectionClosed()
      if (acceptsListeners) listeners.set(event, [...(listeners.get(event) ?? []), listener])
    },
    off(event, listener) {
      listeners.set(event, listeners.get(event)?.filter(other => other !== listener) ?? [])
    },
    removeAllListeners,
    process(handler) {
      handlers = [...handlers, handler]
      return () => {
        handlers = handlers.filter(other => other !== handler)
      }
    },

    isBuffering: () => buffering,
    buffer,
    flush,
    createBufferedFunction:
      work =>
      async (...args) => {
        buffer()
        try {
          return await work(...args)
        } finally {
          bufferCount = Math.max(0, bufferCount - 1)
          if (buffering && !bufferCount) debounceTimer ??= setTimeout(flushOnTimer, DEBOUNCE_MS)
        }
      },

    destroyed,
    destroy() {
      stopBuffering()
      historyCache.clear()
      data = makeBufferData()
      removeAllListeners()
      destruction.abort(connectionClosed())
      logger.debug('Event buffer destroyed')
    },
  }
}

const isBufferable = (event: ZodadezEvent) => (BUFFERABLE_EVENT as readonly ZodadezEvent[]).includes(event)
