import { assertNodeErrorFree } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { USyncProtocol } from '../protocol'
import type { USyncUser } from '../usync-user'

/** Is there an account under this phone number or username? */
export class USyncContactProtocol implements USyncProtocol<boolean> {
  readonly name = 'contact'

  getQueryElement(): BinaryNode {
    return { tag: 'contact', attrs: {} }
  }

  getUserElement({ phone, username, usernameKey, lid, type }: USyncUser): BinaryNode {
    if (phone) return { tag: 'contact', attrs: {}, content: phone }
    if (username) {
      return { tag: 'contact', attrs: { username, pin: usernameKey || undefined, lid: lid || undefined } }
    }
    return { tag: 'contact', attrs: type ? { type } : {} }
  }

  parser(node: BinaryNode): boolean {
    if (node.tag !== this.name) return false
    assertNodeErrorFree(node)
    return node.attrs.type === 'in'
  }
}
