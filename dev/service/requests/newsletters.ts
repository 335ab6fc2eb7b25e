/*
 * Creates newsletters, takes in posts and reactions, and lists them again. `takeNewsletterMessage`
 * is called by the message handler and fills the `posts` map that `newsletter/message_updates`
 * reads. Reactions are keyed by account, so an account has at most one per post, and a new one
 * replaces the old.
 */
import { QueryIds, XWAPaths } from '../../../lib/Socket/mex'
import { node } from '../../../lib/Socket/nodes'
import {
  type BinaryNode,
  getBinaryNodeChild,
  getBinaryNodeChildBuffer,
  getBinaryNodeChildString,
} from '../../../lib/WABinary'
import type { Account } from '../accounts'
import type { Newsletter } from '../newsletters'
import { found, type Handlers, ownAccount, Refusal } from './handler'

export const newsletterRequests: Handlers = {
  /** Of the persisted GraphQL queries, only the one that creates a newsletter is implemented. */
  'w:mex/query'(request, connection, state) {
    const queryId = getBinaryNodeChild(request, 'query')?.attrs.query_id
    if (queryId !== QueryIds.CREATE) throw new Refusal(501, 'feature-not-implemented')
    // The query node holds JSON text, and only the name is used from its input.
    const { input } = JSON.parse(`${getBinaryNodeChildString(request, 'query')}`).variables
    const { jid, name } = state.newsletters.add(input.name, ownAccount(connection, state))
    const created = { id: jid, thread_metadata: { name: { text: name }, subscribers_count: '0', picture: null } }
    return [node('result', {}, Buffer.from(JSON.stringify({ data: { [XWAPaths.xwa2_newsletter_create]: created } })))]
  },

  'newsletter/message_updates'({ attrs }, _, { newsletters }) {
    // Each reaction becomes a node of its own without its sender, so two accounts with the same
    // code give two equal nodes.
    const messages = [...found(newsletters.get(attrs.to)).posts].map(([server_id, { plaintext, reactions }]) =>
      node('message', { server_id }, [
        node('plaintext', {}, plaintext),
        ...[...reactions.values()].map(code => node('reaction', { code })),
      ]),
    )
    return [node('message_updates', {}, messages)]
  },
}

/** Stores the owner's post, or anybody's reaction to one. Neither is encrypted. */
export function takeNewsletterMessage(message: BinaryNode, sender: Account, { owner, posts }: Newsletter): void {
  // Reactions are handled first because the owner check below applies only to posts.
  const reaction = getBinaryNodeChild(message, 'reaction')
  if (reaction) {
    const { reactions } = found(posts.get(`${message.attrs.server_id}`))
    // Withdrawing a reaction that does not exist changes nothing.
    if (message.attrs.edit === '7') reactions.delete(sender)
    else reactions.set(sender, `${reaction.attrs.code}`)
    return
  }
  const plaintext = getBinaryNodeChildBuffer(message, 'plaintext')
  if (sender !== owner) throw new Refusal(403, 'forbidden')
  if (!plaintext) throw new Refusal(400, 'bad-request')
  // Ids count up from 1: with two posts stored, the next gets "3". This holds as long as no post
  // is removed from the map.
  posts.set(`${posts.size + 1}`, { plaintext, reactions: new Map() })
}
