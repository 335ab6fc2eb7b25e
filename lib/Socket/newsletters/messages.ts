import { StatusError } from '../../Types/status-error'
import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { node } from '../nodes'
import { queryAnswered } from '../query-answered'
import type { Gateway } from './gateway'

/** The "edit" code for a sender revoking their own message. */
const SENDER_REVOKE = '7'

/** Reacts to the message with that `server_id`. Without `reaction`, removes ours. */
export async function newsletterReactMessage(
  socket: Gateway,
  jid: string,
  serverId: string,
  reaction?: string,
): Promise<void> {
  const edit = reaction ? undefined : SENDER_REVOKE
  const attrs = { to: jid, edit, type: 'reaction', server_id: serverId, id: socket.generateMessageTag() }
  const ack = await queryAnswered(socket, node('message', attrs, [node('reaction', { code: reaction || undefined })]))
  // An ack carries its error in an attribute, and `query` only checks for an error child
  if (ack.attrs.error) throw new StatusError('The reaction was refused', { data: Number(ack.attrs.error) })
}

/** Returns the raw reply, or `undefined` on timeout. */
export function newsletterFetchMessages(
  socket: Gateway,
  jid: string,
  count: number,
  since?: number,
  after?: number | string,
): Promise<BinaryNode | undefined> {
  const updates = node('message_updates', {
    count: `${count}`,
    since: typeof since === 'number' ? `${since}` : undefined,
    after: after ? `${after}` : undefined,
  })
  return socket.query(newsletterRequest(socket, 'get', jid, updates))
}

/** Subscribes to the newsletter's live updates, which arrive as notifications. Returns the subscription's duration. */
export async function subscribeNewsletterUpdates(socket: Gateway, jid: string): Promise<{ duration: string } | null> {
  const answer = await queryAnswered(socket, newsletterRequest(socket, 'set', jid, node('live_updates', {}, [])))
  const duration = getBinaryNodeChild(answer, 'live_updates')?.attrs.duration
  return duration ? { duration } : null
}

const newsletterRequest = ({ generateMessageTag }: Gateway, type: 'get' | 'set', to: string, child: BinaryNode) =>
  node('iq', { id: generateMessageTag(), type, xmlns: 'newsletter', to }, [child])
