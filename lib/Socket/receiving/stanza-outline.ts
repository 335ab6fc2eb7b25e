import { binaryNodeToString } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'

/** A stanza's tags and attributes for the log, without its content, which may be long or private. */
export const outlineOf = (node: BinaryNode): string => binaryNodeToString(withoutContent(node))

const withoutContent = ({ tag, attrs, content }: BinaryNode): BinaryNode => ({
  tag,
  attrs,
  content: Array.isArray(content) ? content.map(withoutContent) : undefined,
})
