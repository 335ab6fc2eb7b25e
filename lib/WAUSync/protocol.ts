import type { BinaryNode } from '../WABinary/types'
import type { USyncUser } from './usync-user'

/** One kind of data that a USync query can request for each of its users. */
export interface USyncProtocol<Value = unknown> {
  /** The tag of the protocol's elements, in the request and in the reply. */
  readonly name: string
  /** The protocol's element in the request's `query` node. */
  getQueryElement(): BinaryNode
  /** The protocol's element in one `user` node, or `null` if it needs none. */
  getUserElement(user: USyncUser): BinaryNode | null
  /** Parses the protocol's element in one user's result. Both `null` and `undefined` mean no value. */
  parser(node: BinaryNode): Value | null | undefined
}

/** Timestamps are Unix seconds. The service omits one that was never set, which yields the epoch. */
export const timeFromAttribute = (seconds: string | undefined): Date => new Date(Number(seconds || 0) * 1000)
