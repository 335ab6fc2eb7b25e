import { DEF_CALLBACK_PREFIX, DEF_TAG_PREFIX } from '../../Defaults/constants'
import { binaryNodeToString } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { Connection } from './connection'

/** Backpressure threshold for undecoded data: frames can arrive faster than they inflate. */
const MAX_UNREAD_BYTES = 256 * 1024

/** Feeds a WebSocket message to the Noise decoder and routes each frame that it completes. */
export function onMessageReceived(connection: Connection, data: Buffer): void {
  const { noise, ws } = connection
  connection.unreadBytes += data.length
  if (connection.unreadBytes > MAX_UNREAD_BYTES) ws.pause()
  connection.reading = noise
    .decodeFrame(
      data,
      frame => routeFrame(connection, frame),
      error => connection.onUnexpectedError(error, 'reading a frame'),
    )
    .finally(() => {
      connection.unreadBytes -= data.length
      if (!connection.unreadBytes) ws.resume()
    })
}

function routeFrame(connection: Connection, frame: Uint8Array | BinaryNode): void {
  const { logger, ending } = connection
  if (ending.signal.aborted) return

  connection.lastReceived = Date.now()
  const isHandled = dispatch(connection, 'frame', frame)
  if (frame instanceof Uint8Array) return

  if (logger.level === 'trace') logger.trace({ xml: binaryNodeToString(frame), msg: 'recv xml' })
  // Every key is emitted, even if an earlier one had a listener
  const handledKeys = callbackKeys(frame).filter(key => dispatch(connection, key, frame))
  if (!isHandled && !handledKeys.length && logger.level === 'debug') {
    const { tag, attrs } = frame
    logger.debug({ unhandled: true, msgId: attrs.id, fromMe: false, frame: { tag, attrs } }, 'communication recv')
  }
}

/**
 * The event names for a stanza, in emit order: its id; each attribute (with value and first child's tag, with value,
 * alone); the tag with the first child's tag; the tag alone.
 */
export function callbackKeys({ tag, attrs, content }: BinaryNode): string[] {
  const child = Array.isArray(content) ? (content[0]?.tag ?? '') : ''
  const attributeKeys = Object.entries(attrs).flatMap(([name, value]) => [
    `${tag},${name}:${value},${child}`,
    `${tag},${name}:${value}`,
    `${tag},${name}`,
  ])
  const keys = [...attributeKeys, `${tag},,${child}`, tag]
  return [DEF_TAG_PREFIX + (attrs.id ?? ''), ...keys.map(key => DEF_CALLBACK_PREFIX + key)]
}

/** Like `emit`, but a listener that throws or rejects is reported and the others still run. Returns whether any ran. */
function dispatch(connection: Connection, key: string, frame: Uint8Array | BinaryNode): boolean {
  const listeners = connection.ws.rawListeners(key)
  for (const listener of listeners) {
    try {
      const outcome: unknown = listener.call(connection.ws, frame)
      if (outcome instanceof Promise) outcome.catch(error => connection.onUnexpectedError(error, key))
    } catch (error) {
      connection.onUnexpectedError(error, key)
    }
  }
  return listeners.length > 0
}
