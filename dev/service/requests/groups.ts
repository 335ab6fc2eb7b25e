import { type BinaryNode, getBinaryNodeChild, getBinaryNodeChildren, jidDecode } from '../../../lib/WABinary'
import type { Account } from '../accounts'
import type { Connection } from '../connection'
import type { Group, Role } from '../groups'
import type { World } from '../world'
import { found, type Handler, type Handlers, ownAccount, Refusal } from './handler'

export const groupRequests: Handlers = {
  'w:g2/query': ({ attrs }, connection, world) => [describe(memberGroup(attrs.to, connection, world))],

  'w:g2/participating'(_, connection, world) {
    const groups = world.groups.of(ownAccount(connection, world))
    return [{ tag: 'groups', attrs: {}, content: groups.map(describe) }]
  },

  'w:g2/create'(request, connection, world) {
    const create = getBinaryNodeChild(request, 'create')
    const invited = getBinaryNodeChildren(create, 'participant').flatMap(
      ({ attrs }) => world.accounts.find(attrs.jid) ?? [],
    )
    const members = [ownAccount(connection, world), ...invited]
    const isCommunity = !!getBinaryNodeChild(create, 'parent')
    const linkedParent = getBinaryNodeChild(create, 'linked_parent')?.attrs.jid
    return [describe(world.groups.add({ subject: create?.attrs.subject ?? '', members, isCommunity, linkedParent }))]
  },

  'w:g2/leave'(request, connection, world) {
    const group = getBinaryNodeChild(getBinaryNodeChild(request, 'leave'), 'group')
    memberGroup(group?.attrs.id, connection, world).members.delete(ownAccount(connection, world))
    return undefined
  },

  'w:g2/subject'(request, connection, world) {
    const subject = getBinaryNodeChild(request, 'subject')?.content
    memberGroup(request.attrs.to, connection, world).subject = Buffer.from(subject as Uint8Array).toString()
    return undefined
  },

  'w:g2/links'(request, connection, world) {
    const community = memberGroup(request.attrs.to, connection, world)
    if (!community.isCommunity) throw new Refusal(400, 'bad-request')
    const link = getBinaryNodeChild(getBinaryNodeChild(request, 'links'), 'link')
    memberGroup(getBinaryNodeChild(link, 'group')?.attrs.jid, connection, world).linkedParent = community.jid
    return undefined
  },

  'w:g2/sub_groups'({ attrs }, connection, world) {
    const { jid } = memberGroup(attrs.to, connection, world)
    return [{ tag: 'sub_groups', attrs: {}, content: world.groups.linkedTo(jid).map(describe) }]
  },

  'w:g2/add': changeMembers((members, member) => members.set(member, undefined)),
  'w:g2/remove': changeMembers((members, member) => members.delete(member)),
  'w:g2/promote': changeMembers((members, member) => members.set(member, 'admin')),
  'w:g2/demote': changeMembers((members, member) => members.set(member, undefined)),
}

/** Applies a change to each listed participant, and reports the result for each. */
function changeMembers(change: (members: Map<Account, Role>, member: Account) => unknown): Handler {
  return (request, connection, world) => {
    const { members } = memberGroup(request.attrs.to, connection, world)
    const [action] = request.content as BinaryNode[]
    const results = getBinaryNodeChildren(action, 'participant').map(({ attrs: { jid } }) => {
      const account = world.accounts.find(jid)
      if (account) change(members, account)
      return { tag: 'participant', attrs: { jid, error: account ? undefined : '404' } }
    })
    return [{ tag: action!.tag, attrs: {}, content: results }]
  }
}

function memberGroup(jid: string | undefined, connection: Connection, world: World): Group {
  const group = found(world.groups.get(jid))
  if (!group.members.has(ownAccount(connection, world))) throw new Refusal(403, 'forbidden')
  return group
}

function describe(group: Group): BinaryNode {
  const { jid, subject, members, addressing, expiration, creation, isCommunity, linkedParent } = group
  const [creator] = members.keys()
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
