import { StatusError } from '../Types/status-error'
import { USER_SERVER_JID } from '../WABinary/jid-utils'
import type { BinaryNode } from '../WABinary/types'
import type { USyncProtocol } from './protocol'
import type { USyncQuery } from './usync-query'
import type { USyncUser } from './usync-user'

/** Builds the IQ for a USync query. `sid` is the query's own id, separate from the stanza's. */
export function buildUSyncRequest({ protocols, users, context, mode }: USyncQuery, sid: string): BinaryNode {
  if (!protocols.length) throw new StatusError('USyncQuery must have at least one protocol')

  const query = protocols.map(protocol => protocol.getQueryElement())
  const list = users.map(user => userElement(user, protocols))
  return {
    tag: 'iq',
    attrs: { to: USER_SERVER_JID, type: 'get', xmlns: 'usync' },
    content: [
      {
        tag: 'usync',
        attrs: { context, mode, sid, last: 'true', index: '0' },
        content: [
          { tag: 'query', attrs: {}, content: query },
          { tag: 'list', attrs: {}, content: list },
        ],
      },
    ],
  }
}

/** A user with a phone number is identified by that alone, so the JID is omitted. */
const userElement = (user: USyncUser, protocols: USyncProtocol[]): BinaryNode => ({
  tag: 'user',
  attrs: user.id && !user.phone ? { jid: user.id } : {},
  content: protocols.map(protocol => protocol.getUserElement(user)).filter(element => element !== null),
})
