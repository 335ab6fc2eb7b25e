import { assertNodeErrorFree } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { timeFromAttribute, type USyncProtocol } from '../protocol'

export interface UserStatus {
  /** Empty when the user hides it from us, null when there is none. */
  status: string | null
  setAt: Date
}

export class USyncStatusProtocol implements USyncProtocol<UserStatus> {
  readonly name = 'status'

  getQueryElement(): BinaryNode {
    return { tag: 'status', attrs: {} }
  }

  getUserElement(): null {
    return null
  }

  parser(node: BinaryNode): UserStatus | undefined {
    if (node.tag !== this.name) return undefined
    assertNodeErrorFree(node)

    const isHidden = Number(node.attrs.code) === 401
    return { status: textOf(node) || (isHidden ? '' : null), setAt: timeFromAttribute(node.attrs.t) }
  }
}

function textOf({ content }: BinaryNode): string | undefined {
  if (content instanceof Uint8Array) return Buffer.from(content).toString('utf8')
  return typeof content === 'string' ? content : undefined
}
