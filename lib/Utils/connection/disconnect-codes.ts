import { DisconnectReason } from '../../Types/connection'
import { getAllBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'

/** Why the service ended the stream. The stanza's `code` attribute takes precedence over the reason's default code. */
export function getErrorCodeFromStreamError(node: BinaryNode): { reason: string; statusCode: number } {
  const reason = getAllBinaryNodeChildren(node)[0]?.tag ?? 'unknown'
  const codeOfReason = reason === 'conflict' ? DisconnectReason.connectionReplaced : DisconnectReason.badSession
  const statusCode = Number(node.attrs.code) || codeOfReason
  return { reason: statusCode === DisconnectReason.restartRequired ? 'restart required' : reason, statusCode }
}

/** The start of the `ws` error message when the service refuses the upgrade; the HTTP status follows. */
const UNEXPECTED_SERVER_CODE_TEXT = 'Unexpected server response: '

/** The status of a WebSocket error: the HTTP status if refused, 408 if unreachable, otherwise 500. */
export function getCodeFromWSError(error: Error & { code?: unknown }): number {
  if (error.message.includes(UNEXPECTED_SERVER_CODE_TEXT)) {
    const status = Number(error.message.slice(UNEXPECTED_SERVER_CODE_TEXT.length))
    return status >= 400 ? status : 500
  }
  const isSystemError = typeof error.code === 'string' && error.code.startsWith('E')
  // A proxy agent's timeout may have no code
  return isSystemError || error.message.includes('timed out') ? DisconnectReason.timedOut : 500
}
