import type { BinaryNode } from '../WABinary/types'
import type { USyncUser } from './usync-user'

/** One thing that can be asked about every user of a query. */
export interface USyncProtocol<Value = unknown> {
  /** The tag of the protocol's elements, in the request and in the reply. */
  readonly name: string
  /** What the request says once, for all users. */
  getQueryElement(): BinaryNode
  /** What the request says about one user, or null when it has nothing to say. */
  getUserElement(user: USyncUser): BinaryNode | null
  /** The value in one user's reply; null and undefined both mean that there is none. */
  parser(node: BinaryNode): Value | null | undefined
}

/** Times travel as Unix seconds; the service leaves out what was never set. */
export const timeFromAttribute = (seconds: string | undefined): Date => new Date(Number(seconds || 0) * 1000)
