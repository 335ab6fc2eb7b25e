import { requireAnswer } from '../Utils/common/timing'
import type { BinaryNode } from '../WABinary/types'

/** Like `query`, but rejects with 408 if no reply comes. For requests that must not count as done without one. */
export async function queryAnswered(
  { query }: { query(node: BinaryNode): Promise<BinaryNode | undefined> },
  node: BinaryNode,
): Promise<BinaryNode> {
  return requireAnswer(await query(node))
}
