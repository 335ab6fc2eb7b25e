/*
 * Answers USync requests, which put one set of protocols to a whole list of users. Each user is
 * resolved to an account by phone number or JID, and `answer` then collects what the requested
 * protocols return for it.
 */
import { USER_SERVER } from '../../../lib/Defaults/settings'
import {
  type BinaryNode,
  getAllBinaryNodeChildren,
  getBinaryNodeChild,
  getBinaryNodeChildString,
  jidEncode,
} from '../../../lib/WABinary'
import type { Account } from '../accounts'
import type { Handlers } from './handler'

type Answer = Pick<BinaryNode, 'attrs' | 'content'>

/** Each USync protocol's result for a user. `jid` is the JID by which the reply identifies that user. */
const protocols: Record<string, (account: Account, jid: string | undefined) => Answer | undefined> = {
  devices: ({ devices }) => ({
    attrs: {},
    content: [
      {
        tag: 'device-list',
        attrs: {},
        content: [...devices.values()].map(({ number, keyIndex }) => ({
          tag: 'device',
          attrs: { id: `${number}`, 'key-index': keyIndex?.toString() },
        })),
      },
      { tag: 'key-index-list', attrs: { ts: `${Math.floor(Date.now() / 1000)}` } },
    ],
  }),
  contact: ({ phone }) => ({ attrs: { type: 'in' }, content: `+${phone}` }),
  // Left out when the account has no LID or the reply already identifies the user by it.
  lid: ({ lid }, jid) => (lid && lid !== jid ? { attrs: { val: lid } } : undefined),
  status: ({ name }) => ({ attrs: { t: '1700000000' }, content: Buffer.from(`${name} is here`) }),
  disappearing_mode: () => ({ attrs: { duration: '0', t: '0' } }),
}

export const userRequests: Handlers = {
  'usync/usync'(request, _, { accounts }) {
    const usync = getBinaryNodeChild(request, 'usync')
    const asked = childrenOf(usync, 'query').map(({ tag }) => tag)
    const users = childrenOf(usync, 'list').flatMap((user): BinaryNode[] => {
      // A phone number takes precedence over the `jid` attribute. It loses its plus sign, so
      // "+15550100" becomes the user part "15550100" of the JID.
      const number = getBinaryNodeChildString(user, 'contact')?.replace('+', '')
      const jid = number ? jidEncode(number, USER_SERVER) : user.attrs.jid
      const account = accounts.find(jid)
      if (account) return [answer(account, jid, asked)]
      // An unregistered number is reported as "out". An unknown JID is omitted.
      return number ? [{ tag: 'user', attrs: { jid }, content: [{ tag: 'contact', attrs: { type: 'out' } }] }] : []
    })
    return [{ tag: 'usync', attrs: {}, content: [{ tag: 'list', attrs: {}, content: users }] }]
  },
}

/**
 * A missing parent or child gives an empty list, so a request without users gets an empty reply.
 */
const childrenOf = (parent: BinaryNode | undefined, tag: string): BinaryNode[] => {
  const child = getBinaryNodeChild(parent, tag)
  return child ? getAllBinaryNodeChildren(child) : []
}

function answer(account: Account, jid: string | undefined, asked: string[]): BinaryNode {
  // An account that answers by LID is named by it even when asked for by phone number, and the
  // `lid` protocol then adds nothing.
  const name = account.answersByLid ? account.lid : jid
  const content = asked.flatMap(tag => {
    // A tag without an entry in `protocols`, or whose protocol returns undefined, is left out of
    // the reply.
    const value = protocols[tag]?.(account, name)
    return value ? [{ tag, ...value }] : []
  })
  return { tag: 'user', attrs: { jid: name }, content }
}
