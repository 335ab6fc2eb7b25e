/** One stanza, or one element of it. An attribute whose value is absent is not written. */
export interface BinaryNode {
  tag: string
  attrs: Record<string, string | undefined>
  content?: BinaryNode[] | string | Uint8Array
}
