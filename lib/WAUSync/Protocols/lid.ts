import type { BinaryNode } from '../../WABinary/types'
import type { USyncProtocol } from '../protocol'
import type { USyncUser } from '../usync-user'

export class USyncLIDProtocol implements USyncProtocol<string> {
  readonly name = 'lid'

  getQueryElement(): BinaryNode {
    return { tag: 'lid', attrs: {} }
  }

  getUserElement({ lid }: USyncUser): BinaryNode | null {
    return lid ? { tag: 'lid', attrs: { jid: lid } } : null
  }

  parser(node: BinaryNode): string | null {
    return node.tag === this.name ? (node.attrs.val ?? null) : null
  }
}
