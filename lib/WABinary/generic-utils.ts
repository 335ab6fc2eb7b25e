import { proto } from '../../ZIZidur'
import { StatusError } from '../Types/status-error'
import type { BinaryNode } from './types'

/**
 * Each node's children by tag, indexed at the first look-up. The index is never invalidated, so a node's children must
 * not change after that.
 */
const childrenByTag = new WeakMap<BinaryNode, Map<string, BinaryNode[]>>()

function indexChildren(node: BinaryNode): Map<string, BinaryNode[]> {
  const index = new Map<string, BinaryNode[]>()
  for (const child of getAllBinaryNodeChildren(node)) {
    const sameTag = index.get(child.tag)
    if (sameTag) sameTag.push(child)
    else index.set(child.tag, [child])
  }
  childrenByTag.set(node, index)
  return index
}

/** The children with that tag, in order. The array is shared between callers: don't mutate it. */
export function getBinaryNodeChildren(node: BinaryNode | undefined, childTag: string): BinaryNode[] {
  if (!node) return []
  const index = childrenByTag.get(node) ?? indexChildren(node)
  return index.get(childTag) ?? []
}

export function getBinaryNodeChild(node: BinaryNode | undefined, childTag: string): BinaryNode | undefined {
  return getBinaryNodeChildren(node, childTag)[0]
}

export function getAllBinaryNodeChildren({ content }: BinaryNode): BinaryNode[] {
  return Array.isArray(content) ? content : []
}

export function getBinaryNodeChildBuffer(node: BinaryNode | undefined, childTag: string): Uint8Array | undefined {
  const content = getBinaryNodeChild(node, childTag)?.content
  return content instanceof Uint8Array ? content : undefined
}

export function getBinaryNodeChildString(node: BinaryNode | undefined, childTag: string): string | undefined {
  const content = getBinaryNodeChild(node, childTag)?.content
  if (content instanceof Uint8Array) return utf8(content)
  return typeof content === 'string' ? content : undefined
}

/** The big-endian number in the first `length` bytes of the child; NaN when the child holds fewer. */
export function getBinaryNodeChildUInt(
  node: BinaryNode | undefined,
  childTag: string,
  length: number,
): number | undefined {
  const bytes = getBinaryNodeChildBuffer(node, childTag)
  if (!bytes) return undefined
  if (bytes.length < length) return Number.NaN
  return bytes.subarray(0, length).reduce((number, byte) => number * 256 + byte, 0)
}

/** Throws a `StatusError` if the node has an "error" child, with the service's code as its `data`. */
export function assertNodeErrorFree(node: BinaryNode | undefined): void {
  const error = getBinaryNodeChild(node, 'error')
  if (error) throw new StatusError(error.attrs.text || 'Unknown error', { data: Number(error.attrs.code) })
}

/** Settings come as children with `name` and `value`, or with `config_code` and `config_value`. */
export function reduceBinaryNodeToDictionary(
  node: BinaryNode | undefined,
  childTag: string,
): Record<string, string | undefined> {
  const entries = getBinaryNodeChildren(node, childTag).flatMap(({ attrs }) => {
    const key = attrs.name ?? attrs.config_code
    return key === undefined ? [] : [[key, attrs.value || attrs.config_value] as const]
  })
  return Object.fromEntries(entries)
}

/** Decodes the node's "message" children as `WebMessageInfo`, in their JSON form. */
export function getBinaryNodeMessages(node: BinaryNode): Record<string, unknown>[] {
  return getBinaryNodeChildren(node, 'message').map(({ content }) =>
    proto.WebMessageInfo.decode(content as Uint8Array).toJSON!(),
  )
}

/** A node as XML-like text for the log. */
export function binaryNodeToString(node: BinaryNode, depth?: number): string
export function binaryNodeToString(node: BinaryNode | BinaryNode['content'], depth?: number): string | undefined
export function binaryNodeToString(node: BinaryNode | BinaryNode['content'], depth = 0): string | undefined {
  if (!node) return node
  const indent = '\t'.repeat(depth)
  if (typeof node === 'string') return indent + node
  if (node instanceof Uint8Array) return indent + hex(node)
  if (Array.isArray(node)) {
    return node.map(item => `${indent}\t${binaryNodeToString(item, depth + 1) ?? ''}`).join('\n')
  }

  const attributes = Object.entries(node.attrs).flatMap(([name, value]) =>
    value === undefined ? [] : [`${name}='${value}'`],
  )
  const children = binaryNodeToString(node.content, depth + 1)
  const body = children ? `>\n${children}\n${indent}</${node.tag}>` : '/>'
  return `<${node.tag} ${attributes.join(' ')}${body}`
}

const asBuffer = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
const utf8 = (bytes: Uint8Array) => asBuffer(bytes).toString('utf8')
const hex = (bytes: Uint8Array) => asBuffer(bytes).toString('hex')
