/*
 * Keeps an account's groups and communities in a map by JID, private to each `createGroups` call.
 * `add` stores the same object that it returns, so later changes to its members or settings show
 * in each lookup.
 */
import { GROUP_SERVER } from '../../lib/Defaults/settings'
import { jidEncode } from '../../lib/WABinary'
import type { Account } from './accounts'
import type { Chat } from './devices'

/**
 * `undefined` is an ordinary member, so test membership with `members.has`, not `members.get`.
 */
export type Role = 'superadmin' | 'admin' | undefined

export interface Group extends Chat {
  subject: string
  /** The first is its creator. */
  members: Map<Account, Role>
  /** Whether members see each other by PN or by LID. */
  addressing: 'pn' | 'lid'
  /** Seconds after which messages disappear; 0 for never. */
  expiration: number
  creation: number
  isCommunity: boolean
  /** The JID of the community that it belongs to. */
  linkedParent?: string
}

export interface GroupOptions {
  subject: string
  members: Account[]
  addressing?: 'pn' | 'lid'
  expiration?: number
  isCommunity?: boolean
  linkedParent?: string
}

export function createGroups() {
  const groups = new Map<string, Group>()
  return {
    add({
      subject,
      members,
      addressing = 'lid',
      expiration = 0,
      isCommunity = false,
      linkedParent,
    }: GroupOptions): Group {
      // The JID's number comes from the map's size: the first group gets 120363000000000001. It is
      // a BigInt because it exceeds 2^53. Numbers stay unique only as long as groups are never
      // removed.
      const group: Group = {
        jid: jidEncode(`${120363000000000000n + BigInt(groups.size + 1)}`, GROUP_SERVER),
        subject,
        members: new Map(members.map((member, position) => [member, position === 0 ? 'superadmin' : undefined])),
        addressing,
        expiration,
        creation: Math.floor(Date.now() / 1000),
        isCommunity,
        linkedParent,
        // Computed on each read, so it follows changes to `members`. Spreading the group into a
        // new object would freeze the list.
        get readers() {
          return [...this.members.keys()].flatMap(member => member.readers)
        },
      }
      groups.set(group.jid, group)
      return group
    },
    // A missing JID becomes the key "undefined", which matches no group.
    get: (jid: string | undefined): Group | undefined => groups.get(`${jid}`),
    linkedTo: (jid: string): Group[] => [...groups.values()].filter(({ linkedParent }) => linkedParent === jid),
    of: (member: Account): Group[] => [...groups.values()].filter(({ members }) => members.has(member)),
  }
}
export type Groups = ReturnType<typeof createGroups>
