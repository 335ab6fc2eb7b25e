import { GROUP_SERVER } from '../../Defaults/settings'
import type { BinaryNode } from '../../WABinary/types'
import type { CoreSocket } from '../core'
import { queryAnswered } from '../query-answered'

/** The target of IQs that are not addressed to one group: create, leave, list, invite codes. */
export const GROUP_SERVER_JID = `@${GROUP_SERVER}`

export const groupRequest = (type: 'get' | 'set', to: string, ...content: BinaryNode[]): BinaryNode => ({
  tag: 'iq',
  attrs: { type, xmlns: 'w:g2', to },
  content,
})

/** Sends a "set" IQ whose reply carries no data. */
export async function changeGroup(socket: CoreSocket, to: string, change: BinaryNode): Promise<void> {
  await queryAnswered(socket, groupRequest('set', to, change))
}
