import { assertNodeErrorFree } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { USyncProtocol } from '../protocol'

export class USyncUsernameProtocol implements USyncProtocol<string> {
  readonly name = 'username'

  getQueryElement(): BinaryNode {
    return { tag: 'username', attrs: {} }
  }

  getUserElement(): null {
    return null
  }

  parser(node: BinaryNode): string | null {
    if (node.tag !== this.name) return null
    assertNodeErrorFree(node)
    return typeof node.content === 'string' ? node.content : null
  }
}
