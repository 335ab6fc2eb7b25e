import { requireAnswer } from '../Utils/common/timing'
import type { BinaryNode } from '../WABinary/types'

/** The member of the innermost layer with which requests are made. */
export interface Querying {
  query(node: BinaryNode, timeoutMs?: number): Promise<BinaryNode | undefined>
}

/** Sends a request that must be answered: nothing is changed, sent or joined as far as anyone can tell before that. */
export async function queryAnswered({ query }: Querying, node: BinaryNode): Promise<BinaryNode> {
  return requireAnswer(await query(node))
}
