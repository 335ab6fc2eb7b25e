import { requireAnswer } from '../Utils/common/timing'
import type { BinaryNode } from '../WABinary/types'

/** The part of the core socket that sends requests. */
export interface Querying {
  query(node: BinaryNode, timeoutMs?: number): Promise<BinaryNode | undefined>
}

/** Like `query`, but rejects with 408 if no reply comes. For requests that must not count as done without one. */
export async function queryAnswered({ query }: Querying, node: BinaryNode): Promise<BinaryNode> {
  return requireAnswer(await query(node))
}
