import { DEF_TAG_PREFIX } from '../../Defaults/constants'
import { promiseTimeout, requireAnswer } from '../../Utils/common/timing'
import { encodeBinaryNode } from '../../WABinary/encode'
import { assertNodeErrorFree, binaryNodeToString } from '../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { type Connection, connectionClosed, waitOn } from './connection'

/** The id of a request, by which its answer is known. No two connections share a prefix. */
export const generateMessageTag = ({ requestIds }: Connection): string => `${requestIds.prefix}${requestIds.next++}`

/**
 * Sends one frame and waits until it is written. The frame is encrypted and handed over in the calling step, because
 * the service counts the frames: two that changed places could not be read. From then on only the write or its time
 * limit decides: an orderly end still delivers what was handed over before it.
 */
export async function sendRawMessage(connection: Connection, data: Uint8Array): Promise<void> {
  const { ws, noise, config, ending } = connection
  if (!ws.isOpen || ending.signal.aborted) throw connectionClosed()
  // Data too large for a frame fails here, before it has used a nonce: the link is unharmed
  const frame = noise.encodeFrame(data)
  try {
    await promiseTimeout<void>(config.connectTimeoutMs, (resolve, reject) => {
      ws.send(frame, error => (error ? reject(ws.isOpen ? error : connectionClosed(error)) : resolve()))
    })
  } catch (error) {
    // Whoever hears that it failed may send it again: it must not leave after all when the link recovers
    ws.terminate()
    throw error
  }
}

/** Sends a stanza. One that comes during the handshake waits for its end, or it would go out in plain. */
export async function sendNode(connection: Connection, node: BinaryNode): Promise<void> {
  const { logger, ws, noise, handshake } = connection
  if (ws.isOpen && !noise.isTransportOn) await handshake
  if (logger.level === 'trace') logger.trace({ xml: binaryNodeToString(node), msg: 'xml send' })
  await sendRawMessage(connection, encodeBinaryNode(node))
}

/** The next stanza with this id, or nothing when none comes in time. With the limit 0 it waits until the socket ends. */
export const waitForMessage = (connection: Connection, id: string, timeoutMs?: number) =>
  nextStanzaWithId(connection, id, timeoutMs)

/**
 * Sends a request and gives its answer; an answer that reports an error fails. Silence fails too when the caller sets a
 * time limit. Without one the answer is then absent, and whoever needs it must treat that as a failure.
 */
export async function query(
  connection: Connection,
  node: BinaryNode,
  timeoutMs?: number,
): Promise<BinaryNode | undefined> {
  node.attrs.id ||= generateMessageTag(connection)
  const answer = await nextStanzaWithId(connection, node.attrs.id, timeoutMs, () => sendNode(connection, node))
  if (timeoutMs) requireAnswer(answer)
  assertNodeErrorFree(answer)
  return answer
}

const nextStanzaWithId = (
  connection: Connection,
  id: string,
  timeoutMs = connection.config.defaultQueryTimeoutMs,
  send?: () => Promise<void>,
) =>
  waitOn<BinaryNode | undefined>(connection, undefined, (resolve, reject) => {
    const { ws, logger } = connection
    const giveUp = () => {
      logger.warn({ msgId: id }, 'timed out waiting for message')
      resolve(undefined)
    }
    const timer = timeoutMs ? setTimeout(giveUp, timeoutMs) : undefined
    ws.once(DEF_TAG_PREFIX + id, resolve)
    send?.().catch(reject)
    return () => {
      clearTimeout(timer)
      ws.off(DEF_TAG_PREFIX + id, resolve)
    }
  })

/** Tells the service whether it may deliver what it holds for this device. */
export const sendPassiveIq = (connection: Connection, tag: 'active' | 'passive'): Promise<BinaryNode | undefined> =>
  query(connection, {
    tag: 'iq',
    attrs: { to: USER_SERVER_JID, xmlns: 'passive', type: 'set' },
    content: [{ tag, attrs: {} }],
  })
