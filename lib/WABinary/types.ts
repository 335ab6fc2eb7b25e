/** A stanza, or one of its elements. Attributes that are `undefined` are not encoded. */
export interface BinaryNode {
  tag: string
  attrs: Record<string, string | undefined>
  content?: BinaryNode[] | string | Uint8Array
}
