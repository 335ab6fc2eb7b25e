import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { node } from '../nodes'

interface Addressing {
  type: 'get' | 'set'
  xmlns: 'w:biz' | 'w:biz:catalog' | 'fb:thrift_iq'
  smax_id?: string
}

export const businessRequest = (attrs: Addressing, child: BinaryNode): BinaryNode =>
  node('iq', { to: USER_SERVER_JID, ...attrs }, [child])

/** A node that holds text, or a number in decimal, as UTF-8 bytes. */
export const bytesNode = (tag: string, value: string | number): BinaryNode => node(tag, {}, Buffer.from(`${value}`))

export const textNode = (tag: string, text: string): BinaryNode => node(tag, {}, text)

/** The size of the product images that the reply links to. "get" IQs send it as bytes, "set" IQs as strings. */
export const imageSize = (write: (tag: string, pixels: string) => BinaryNode): BinaryNode[] => [
  write('width', '100'),
  write('height', '100'),
]
