/*
 * Keeps newsletters in memory by JID, each created with an empty post map.
 */
import { jidEncode } from '../../lib/WABinary'
import type { Account } from './accounts'

export interface Newsletter {
  jid: string
  name: string
  owner: Account
  /** By server id. */
  posts: Map<string, Post>
}

interface Post {
  plaintext: Uint8Array
  /** At most one per user. */
  reactions: Map<Account, string>
}

export function createNewsletters() {
  const newsletters = new Map<string, Newsletter>()
  return {
    add(name: string, owner: Account): Newsletter {
      // The number is too large for a double to hold exactly, hence the `BigInt`. The first
      // newsletter's ends in 001, and as entries are never removed, none repeats.
      const jid = jidEncode(`${120363100000000000n + BigInt(newsletters.size + 1)}`, 'newsletter')
      const newsletter = { jid, name, owner, posts: new Map() }
      newsletters.set(jid, newsletter)
      return newsletter
    },
    get: (jid: string | undefined): Newsletter | undefined => newsletters.get(`${jid}`),
  }
}
export type Newsletters = ReturnType<typeof createNewsletters>
