import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { emit } from '../emit'
import type { ChatsState } from './state'

/**
 * The server sets a dirty bit when account data changes, and reports it at every login until it is cleaned. The groups
 * and communities layers handle their own bits.
 */
export async function onDirty(chats: ChatsState, node: BinaryNode): Promise<void> {
  const { type, timestamp } = getBinaryNodeChild(node, 'dirty')?.attrs ?? {}
  if (type === 'account_sync') {
    if (!Number(timestamp)) return
    // Cleans up to the previous timestamp, not this one
    const { lastAccountSyncTimestamp } = chats.core.authState.creds
    if (lastAccountSyncTimestamp) await cleanDirtyBits(chats, type, lastAccountSyncTimestamp)
    emit(chats.core, 'creds.update', { lastAccountSyncTimestamp: Number(timestamp) })
  } else if (type !== 'groups') {
    chats.config.logger.info({ node }, 'received unknown sync')
  }
}

export async function cleanDirtyBits(
  { core, config }: ChatsState,
  type: 'account_sync' | 'groups' | 'communities',
  fromTimestamp?: number | string,
): Promise<void> {
  config.logger.info({ fromTimestamp }, `clean dirty bits ${type}`)
  await core.sendNode({
    tag: 'iq',
    attrs: { to: USER_SERVER_JID, type: 'set', xmlns: 'urn:xmpp:whatsapp:dirty', id: core.generateMessageTag() },
    content: [{ tag: 'clean', attrs: { type, timestamp: fromTimestamp?.toString() } }],
  })
}
