import { settings } from '../../Defaults/settings'
import type { Logger } from '../../Types/logger'
import type { MediaConn } from '../../Types/message-content'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'

/** Caches one socket's media connection: the upload auth token and the media hosts. */
export function makeMediaConnection({
  query,
  logger,
}: {
  query: (node: BinaryNode) => Promise<BinaryNode | undefined>
  logger: Logger
}) {
  let cached: Promise<MediaConn> | undefined
  let mediaHost: string | undefined

  async function fetchMediaConn(): Promise<MediaConn> {
    const request = { tag: 'iq', attrs: { type: 'set', xmlns: 'w:m', to: USER_SERVER_JID } }
    const reply = await query({ ...request, content: [{ tag: 'media_conn', attrs: {} }] })
    const connection = readMediaConn(reply)
    mediaHost = connection.hosts[0]?.hostname || mediaHost
    logger.debug('fetched media conn')
    return connection
  }

  return {
    getMediaHost: (): string => mediaHost ?? settings.mediaHost,

    /** Called when the socket ends: queued uploads then query the service again, and fail. */
    forgetMediaConn(): void {
      cached = undefined
    },

    async refreshMediaConn(forceGet = false): Promise<MediaConn> {
      const known = cached
      const current = await known?.catch(() => undefined)
      if (current && !forceGet && !hasExpired(current)) return current
      // Concurrent callers that found the same one stale share one refresh
      if (!cached || cached === known) cached = fetchMediaConn()
      return cached
    },
  }
}

/** Without a TTL (NaN) it never expires, and is used until a host refuses it. */
const hasExpired = ({ fetchDate, ttl }: MediaConn) => Date.now() - fetchDate.getTime() > ttl * 1000

function readMediaConn(reply: BinaryNode | undefined): MediaConn {
  const node = getBinaryNodeChild(reply, 'media_conn')
  if (!node) throw new Error('The service named no media hosts')
  return {
    hosts: getBinaryNodeChildren(node, 'host').flatMap(({ attrs: { hostname, maxContentLengthBytes } }) =>
      hostname ? [{ hostname, maxContentLengthBytes: Number(maxContentLengthBytes) }] : [],
    ),
    auth: node.attrs.auth ?? '',
    ttl: Number(node.attrs.ttl),
    fetchDate: new Date(),
  }
}
