import type { BinaryNode } from '../WABinary/types'

export const node = (tag: string, attrs: BinaryNode['attrs'] = {}, content?: BinaryNode['content']): BinaryNode => ({
  tag,
  attrs,
  content,
})

/** Parses an attribute or text content; `undefined` if it is missing, empty or not a number. */
export function numberIn(text: string | undefined): number | undefined {
  const number = text ? Number(text) : Number.NaN
  return Number.isNaN(number) ? undefined : number
}
