/*
 * Answers group requests on behalf of the sender's account. Requests that address an existing
 * group get it through `memberGroup`, so an unknown group ends in a 404 and one the sender does
 * not belong to in a 403. Replies that show a group build it with `describe`. Members are a map
 * from account to role, in which an undefined role means an ordinary member.
 */
import { type BinaryNode, getBinaryNodeChild, getBinaryNodeChildren, jidDecode } from '../../../lib/WABinary'
import type { Account } from '../accounts'
import type { Connection } from '../connection'
import type { Group, Role } from '../groups'
import type { ServiceState } from '../state'
import { found, type Handler, type Handlers, ownAccount, Refusal } from './handler'

export const groupRequests: Handlers = {
  'w:g2/query': ({ attrs }, connection, state) => [describe(memberGroup(attrs.to, connection, state))],

  'w:g2/participating'(_, connection, state) {
    const groups = state.groups.of(ownAccount(connection, state))
    return [{ tag: 'groups', attrs: {}, content: groups.map(describe) }]
  },

  'w:g2/create'(request, connection, state) {
    const create = getBinaryNodeChild(request, 'create')
    // JIDs without an account are skipped, so the group is created with the accounts that were
    // found and no error is reported for the rest.
    const invited = getBinaryNodeChildren(create, 'participant').flatMap(
      ({ attrs }) => state.accounts.find(attrs.jid) ?? [],
    )
    // The sender goes first because `describe` names the first member as the creator.
    const members = [ownAccount(connection, state), ...invited]
    const isCommunity = !!getBinaryNodeChild(create, 'parent')
    const linkedParent = getBinaryNodeChild(create, 'linked_parent')?.attrs.jid
    return [describe(state.groups.add({ subject: create?.attrs.subject ?? '', members, isCommunity, linkedParent }))]
  },

  'w:g2/leave'(request, connection, state) {
    const group = getBinaryNodeChild(getBinaryNodeChild(request, 'leave'), 'group')
    memberGroup(group?.attrs.id, connection, state).members.delete(ownAccount(connection, state))
    return undefined
  },

  'w:g2/subject'(request, connection, state) {
    const subject = getBinaryNodeChild(request, 'subject')?.content
    // The subject arrives as bytes and is decoded as UTF-8.
    memberGroup(request.attrs.to, connection, state).subject = Buffer.from(subject as Uint8Array).toString()
    return undefined
  },

  'w:g2/links'(request, connection, state) {
    const community = memberGroup(request.attrs.to, connection, state)
    if (!community.isCommunity) throw new Refusal(400, 'bad-request')
    const link = getBinaryNodeChild(getBinaryNodeChild(request, 'links'), 'link')
    // The second `memberGroup` call means the sender must belong to the group being linked as well
    // as to the community. The link is kept on the group, as the JID of its parent.
    memberGroup(getBinaryNodeChild(link, 'group')?.attrs.jid, connection, state).linkedParent = community.jid
    return undefined
  },

  'w:g2/sub_groups'({ attrs }, connection, state) {
    const { jid } = memberGroup(attrs.to, connection, state)
    return [{ tag: 'sub_groups', attrs: {}, content: state.groups.linkedTo(jid).map(describe) }]
  },

  'w:g2/add': changeMembers((members, member) => members.set(member, undefined)),
  'w:g2/remove': changeMembers((members, member) => members.delete(member)),
  'w:g2/promote': changeMembers((members, member) => members.set(member, 'admin')),
  'w:g2/demote': changeMembers((members, member) => members.set(member, undefined)),
}

/** Applies a change to each listed participant, and reports the result for each. */
function changeMembers(change: (members: Map<Account, Role>, member: Account) => unknown): Handler {
  return (request, connection, state) => {
    const { members } = memberGroup(request.attrs.to, connection, state)
    // The first child is the action itself, such as `promote`. Its tag is used again for the
    // reply.
    const [action] = request.content as BinaryNode[]
    const results = getBinaryNodeChildren(action, 'participant').map(({ attrs: { jid } }) => {
      const account = state.accounts.find(jid)
      // An unknown account gets a 404 in its own result, and the other participants are still
      // changed.
      if (account) change(members, account)
      return { tag: 'participant', attrs: { jid, error: account ? undefined : '404' } }
    })
    return [{ tag: action!.tag, attrs: {}, content: results }]
  }
}

/**
 * Callers modify the returned group directly, for example its `members` or `subject`.
 */
function memberGroup(jid: string | undefined, connection: Connection, state: ServiceState): Group {
  const group = found(state.groups.get(jid))
  // The map is keyed by account objects and compares them by identity, so this relies on the
  // lookup returning the same object each time.
  if (!group.members.has(ownAccount(connection, state))) throw new Refusal(403, 'forbidden')
  return group
}

function describe(group: Group): BinaryNode {
  // An `expiration` of 0 counts as unset and adds no `ephemeral` node.
  const { jid, subject, members, addressing, expiration, creation, isCommunity, linkedParent } = group
  // A map keeps insertion order, and setting a new role leaves a member in place, so promoting or
  // demoting does not change the creator. An empty group has none.
  const [creator] = members.keys()
  // Decides which of a member's two addresses is the `jid`: the LID, with the phone number beside
  // it, or the other way round.
  const byLid = addressing === 'lid'
  return {
    tag: 'group',
    attrs: {
      id: jidDecode(jid)?.user,
      subject,
      s_t: `${creation}`,
      creation: `${creation}`,
      creator: byLid ? creator?.lid : creator?.pn,
      addressing_mode: addressing,
    },
    content: [
      ...[...members].map(([{ pn, lid }, type]) => ({
        tag: 'participant',
        attrs: byLid ? { jid: lid, phone_number: pn, type } : { jid: pn, lid, type },
      })),
      ...(expiration ? [{ tag: 'ephemeral', attrs: { expiration: `${expiration}` } }] : []),
      ...(isCommunity ? [{ tag: 'parent', attrs: {} }] : []),
      ...(linkedParent ? [{ tag: 'linked_parent', attrs: { jid: linkedParent } }] : []),
    ],
  }
}
