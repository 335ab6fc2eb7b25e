import { type BinaryNode, getBinaryNodeChild, getBinaryNodeChildren, jidDecode } from '../../../lib/WABinary'
import type { Account } from '../accounts'
import type { Connection } from '../connection'
import type { Group, Role } from '../groups'
import type { World } from '../world'
import { type Handler, type Handlers, loggedIn, Refusal } from './handler'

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
    return [describe(world.groups.add({ subject: create?.attrs.subject ?? '', members }))]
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

  'w:g2/add': changeMembers((members, member) => members.set(member, undefined)),
  'w:g2/remove': changeMembers((members, member) => members.delete(member)),
  'w:g2/promote': changeMembers((members, member) => members.set(member, 'admin')),
  'w:g2/demote': changeMembers((members, member) => members.set(member, undefined)),
}

/** Applies a change to each named person, and says of each whether it worked. */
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

function ownAccount(connection: Connection, { accounts }: World): Account {
  return accounts.find(loggedIn(connection).owner.pn)!
}

function memberGroup(jid: string | undefined, connection: Connection, world: World): Group {
  const group = world.groups.get(jid)
  if (!group) throw new Refusal(404, 'item-not-found')
  if (!group.members.has(ownAccount(connection, world))) throw new Refusal(403, 'forbidden')
  return group
}

function describe({ jid, subject, members, addressing, expiration, creation }: Group): BinaryNode {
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
    ],
  }
}
