import { assertNodeErrorFree } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { timeFromAttribute, type USyncProtocol } from '../protocol'

export interface UserDisappearingMode {
  /** Seconds. */
  duration: number
  setAt: Date
}

export class USyncDisappearingModeProtocol implements USyncProtocol<UserDisappearingMode> {
  readonly name = 'disappearing_mode'

  getQueryElement(): BinaryNode {
    return { tag: 'disappearing_mode', attrs: {} }
  }

  getUserElement(): null {
    return null
  }

  parser(node: BinaryNode): UserDisappearingMode | undefined {
    if (node.tag !== this.name) return undefined
    assertNodeErrorFree(node)
    return { duration: Number(node.attrs.duration), setAt: timeFromAttribute(node.attrs.t) }
  }
}
