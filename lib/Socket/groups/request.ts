import { GROUP_SERVER } from '../../Defaults/settings'
import type { BinaryNode } from '../../WABinary/types'
import { type Querying, queryAnswered } from '../query-answered'

/** Takes the requests that are about no group that exists yet, or about all of them. */
export const GROUP_SERVER_JID = `@${GROUP_SERVER}`

export const groupRequest = (type: 'get' | 'set', to: string, ...content: BinaryNode[]): BinaryNode => ({
  tag: 'iq',
  attrs: { type, xmlns: 'w:g2', to },
  content,
})

/** Sends a change whose answer only confirms it. */
export async function changeGroup(socket: Querying, to: string, change: BinaryNode): Promise<void> {
  await queryAnswered(socket, groupRequest('set', to, change))
}
