import { binaryNodeToString } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'

/** A stanza for the log: what it is and not what it holds, which may be long, or somebody's words. */
export const outlineOf = (node: BinaryNode): string => binaryNodeToString(withoutContent(node))

const withoutContent = ({ tag, attrs, content }: BinaryNode): BinaryNode => ({
  tag,
  attrs,
  content: Array.isArray(content) ? content.map(withoutContent) : undefined,
})
