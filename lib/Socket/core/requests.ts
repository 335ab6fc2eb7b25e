import { DEF_TAG_PREFIX } from '../../Defaults/constants'
import { connectionClosed, promiseTimeout, requireAnswer, startTimeout } from '../../Utils/common/timing'
import { abortableWait } from '../../Utils/common/waiting'
import { encodeBinaryNode } from '../../WABinary/encode'
import { assertNodeErrorFree, binaryNodeToString } from '../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { Connection } from './connection'

/** A request id, which the reply echoes. Each connection has its own random prefix. */
export const generateMessageTag = ({ requestIds }: Connection): string => `${requestIds.prefix}${requestIds.next++}`

/**
 * Sends one frame and resolves when it is written. It is encrypted and queued synchronously, because the Noise nonce is
 * a counter: reordered frames could not be decrypted. After that only the write or its timeout decides the outcome: a
 * graceful close still flushes what was queued before it.
 */
export async function sendRawMessage(connection: Connection, data: Uint8Array): Promise<void> {
  const { ws, noise, config, ending } = connection
  if (!ws.isOpen || ending.signal.aborted) throw connectionClosed()
  // Oversized data throws here, before a nonce is used, so the connection stays usable
  const frame = noise.encodeFrame(data)
  try {
    await promiseTimeout<void>(config.connectTimeoutMs, (resolve, reject) => {
      ws.send(frame, error => (error ? reject(ws.isOpen ? error : connectionClosed(error)) : resolve()))
    })
  } catch (error) {
    // The caller may resend after a failure, so this frame must not go out when the link recovers
    ws.terminate()
    throw error
  }
}

/** Sends a stanza. During the handshake it waits for the transport keys, or it would go out in plaintext. */
export async function sendNode(connection: Connection, node: BinaryNode): Promise<void> {
  const { logger, ws, noise, handshake } = connection
  if (ws.isOpen && !noise.isTransportOn) await handshake
  if (logger.level === 'trace') logger.trace({ xml: binaryNodeToString(node), msg: 'xml send' })
  await sendRawMessage(connection, encodeBinaryNode(node))
}

/** The next stanza with this id, or `undefined` on timeout. A timeout of 0 waits until the socket ends. */
export const waitForMessage = (connection: Connection, id: string, timeoutMs?: number) =>
  nextStanzaWithId(connection, id, timeoutMs)

/**
 * Sends a request and returns its reply; an error reply rejects. If no reply comes, it rejects when the caller passed
 * `timeoutMs`, and otherwise returns `undefined` after the default timeout: see `queryAnswered`.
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
  abortableWait<BinaryNode | undefined>(connection.ending.signal, undefined, (resolve, reject) => {
    const { ws, logger } = connection
    const onTimeout = () => {
      logger.warn({ msgId: id }, 'timed out waiting for message')
      resolve(undefined)
    }
    const cancel = timeoutMs ? startTimeout(onTimeout, timeoutMs) : undefined
    ws.once(DEF_TAG_PREFIX + id, resolve)
    send?.().catch(reject)
    return () => {
      cancel?.()
      ws.off(DEF_TAG_PREFIX + id, resolve)
    }
  })

/** Switches between active and passive mode, which tells the server whether to deliver stanzas to this device. */
export const sendPassiveIq = (connection: Connection, tag: 'active' | 'passive'): Promise<BinaryNode | undefined> =>
  query(connection, {
    tag: 'iq',
    attrs: { to: USER_SERVER_JID, xmlns: 'passive', type: 'set' },
    content: [{ tag, attrs: {} }],
  })
