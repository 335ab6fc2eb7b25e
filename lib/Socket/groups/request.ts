import { GROUP_SERVER } from '../../Defaults/settings'
import type { BinaryNode } from '../../WABinary/types'

/** Takes the requests that are about no group that exists yet, or about all of them. */
export const GROUP_SERVER_JID = `@${GROUP_SERVER}`

export const groupRequest = (type: 'get' | 'set', to: string, ...content: BinaryNode[]): BinaryNode => ({
  tag: 'iq',
  attrs: { type, xmlns: 'w:g2', to },
  content,
})

export const node = (tag: string, attrs: BinaryNode['attrs'] = {}, content?: BinaryNode['content']): BinaryNode => ({
  tag,
  attrs,
  content,
})
