/*
 * Answers the stanzas a client sends about its own account, many of them with an empty result or
 * fixed content. Handlers that need the connection's device get it through `loggedIn`, so a client
 * without one is refused with a 401 before anything changes. Going active announces how many
 * stanzas wait in the offline queue, and a later `ib/offline_batch` sends them.
 */
import { type BinaryNode, getBinaryNodeChild, getBinaryNodeChildren } from '../../../lib/WABinary'
import { type Handlers, loggedIn } from './handler'

/** Stanzas about the client's own account: keep-alive, passive mode, offline queue, presence, privacy, logout. */
export const accountRequests: Handlers = {
  'w:p/ping': () => undefined,
  'w:stats/add': () => undefined,

  /** A client logs in passive. This starts delivery and announces the offline queue. */
  'passive/active'(_, connection) {
    const device = loggedIn(connection)
    device.activate()
    const count = `${device.offlineQueue.length}`
    // With 3 stanzas waiting the client gets `offline_preview` with a count of 3 and has to
    // request the batch; with none it gets `offline` with a count of 0 at once.
    connection.send(info(device.offlineQueue.length ? 'offline_preview' : 'offline', { count }))
  },
  'passive/passive'(_, connection) {
    loggedIn(connection).active = false
  },
  'ib/offline_batch'(_, connection) {
    const { offlineQueue } = loggedIn(connection)
    // The loop itself takes nothing off the queue; that is left to `acknowledge`, once the
    // client's receipts and acks come in.
    for (const stanza of offlineQueue) connection.send(stanza)
    connection.send(info('offline', { count: `${offlineQueue.length}` }))
  },
  'ib/unified_session': () => undefined,
  presence: () => undefined,
  chatstate: () => undefined,

  'abt/props': () => [{ tag: 'props', attrs: { hash: 'loopback' } }],
  blocklist: () => [{ tag: 'list', attrs: {} }],
  'privacy/privacy': ({ attrs }) =>
    attrs.type === 'get' ? [{ tag: 'privacy', attrs: {}, content: PRIVACY_SETTINGS }] : undefined,

  /** Replies to each issued `tctoken` with that contact's own. */
  'privacy/tokens'(request, _, { accounts }) {
    const given = getBinaryNodeChildren(getBinaryNodeChild(request, 'tokens'), 'token')
    const returned = given.flatMap(({ attrs }) => {
      // A JID without an account is dropped from the reply and causes no error.
      const contact = accounts.find(attrs.jid)
      return contact ? [{ tag: 'token', attrs, content: contact.token }] : []
    })
    return [{ tag: 'tokens', attrs: {}, content: returned }]
  },

  'md/remove-companion-device'(_, connection, { accounts }) {
    const { owner, number } = loggedIn(connection)
    accounts.find(owner.pn)?.devices.delete(number)
  },
}

const info = (tag: string, attrs: BinaryNode['attrs']): BinaryNode => ({
  tag: 'ib',
  attrs: {},
  content: [{ tag, attrs }],
})

const PRIVACY_SETTINGS = Object.entries({
  last: 'all',
  online: 'all',
  profile: 'all',
  status: 'all',
  readreceipts: 'all',
  groupadd: 'all',
  messages: 'all',
  calladd: 'all',
}).map(([name, value]) => ({ tag: 'category', attrs: { name, value } }))
