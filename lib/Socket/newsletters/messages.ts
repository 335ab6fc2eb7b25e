import { StatusError } from '../../Types/status-error'
import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { node } from '../nodes'
import { queryAnswered } from '../query-answered'
import type { Gateway } from './gateway'

/** The "edit" code with which a sender takes back their own message. */
const SENDER_REVOKE = '7'

/** Reacts to the message with that `server_id`. Without a reaction the own one is removed. */
export async function newsletterReactMessage(
  socket: Gateway,
  jid: string,
  serverId: string,
  reaction?: string,
): Promise<void> {
  const edit = reaction ? undefined : SENDER_REVOKE
  const attrs = { to: jid, edit, type: 'reaction', server_id: serverId, id: socket.generateMessageTag() }
  const ack = await queryAnswered(socket, node('message', attrs, [node('reaction', { code: reaction || undefined })]))
  // An ack reports a refusal in an attribute, and `query` looks only for an error child
  if (ack.attrs.error) throw new StatusError('The reaction was refused', { data: Number(ack.attrs.error) })
}

/** Gives the reply unread, or nothing when none comes. */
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

/** Asks for the newsletter's updates as notifications. Tells for how long they will come. */
export async function subscribeNewsletterUpdates(socket: Gateway, jid: string): Promise<{ duration: string } | null> {
  const answer = await queryAnswered(socket, newsletterRequest(socket, 'set', jid, node('live_updates', {}, [])))
  const duration = getBinaryNodeChild(answer, 'live_updates')?.attrs.duration
  return duration ? { duration } : null
}

const newsletterRequest = ({ generateMessageTag }: Gateway, type: 'get' | 'set', to: string, child: BinaryNode) =>
  node('iq', { id: generateMessageTag(), type, xmlns: 'newsletter', to }, [child])
