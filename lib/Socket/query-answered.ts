import { DisconnectReason } from '../Types/connection'
import { StatusError } from '../Types/status-error'
import type { BinaryNode } from '../WABinary/types'

/** The member of the innermost layer with which requests are made. */
export interface Querying {
  query(node: BinaryNode, timeoutMs?: number): Promise<BinaryNode | undefined>
}

/** Sends a request that must be answered: nothing is changed, sent or joined as far as anyone can tell before that. */
export async function queryAnswered({ query }: Querying, node: BinaryNode): Promise<BinaryNode> {
  const answer = await query(node)
  if (!answer) throw new StatusError('Timed Out', { statusCode: DisconnectReason.timedOut })
  return answer
}
