import type { PresenceData, WAPresence } from '../../Types/chat'
import { StatusError } from '../../Types/status-error'
import { buildTcTokenFromJid } from '../../Utils/keys/tc-token-utils'
import { getAllBinaryNodeChildren } from '../../WABinary/generic-utils'
import { isLidUser, isPnUser, jidDecode, jidNormalizedUser, USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { CoreSocket } from '../core'
import { emit } from '../emit'
import type { ChatsState } from './state'

/** Sends our global presence ("available", "unavailable"), or a chat state such as "composing" to one chat. */
export async function sendPresenceUpdate(chats: ChatsState, type: WAPresence, toJid?: string): Promise<void> {
  if (type === 'available' || type === 'unavailable') await sendGlobalPresence(chats, type)
  else await sendChatState(chats, type, toJid)
}

async function sendGlobalPresence(chats: ChatsState, type: 'available' | 'unavailable'): Promise<void> {
  const { core, config } = chats
  const name = core.authState.creds.me?.name
  if (!name) return config.logger.warn('no name present, ignoring presence update request...')

  emit(chats.core, 'connection.update', { isOnline: type === 'available' })
  if (type === 'available') void core.sendUnifiedSession()
  await core.sendNode({ tag: 'presence', attrs: { name: name.replaceAll('@', ''), type } })
}

/** `from` is our LID in a LID chat, and our PN otherwise. */
async function sendChatState({ core }: ChatsState, type: WAPresence, toJid: string | undefined): Promise<void> {
  const chat = jidDecode(toJid)
  if (!chat) throw new StatusError(`"${type}" is said to a chat, not to "${toJid}"`, { statusCode: 400 })
  const { me } = core.authState.creds
  const state = type === 'recording' ? { tag: 'composing', attrs: { media: 'audio' } } : { tag: type, attrs: {} }
  const from = chat.server === 'lid' ? me?.lid : me?.id
  await core.sendNode({ tag: 'chatstate', attrs: { from, to: toJid }, content: [state] })
}

/** Subscribes to a user's presence updates. */
export async function presenceSubscribe(core: CoreSocket, toJid: string): Promise<void> {
  const { authState, signalRepository } = core
  const jid = jidNormalizedUser(toJid)
  const content =
    isPnUser(jid) || isLidUser(jid)
      ? await buildTcTokenFromJid({ authState, jid, getLIDForPN: signalRepository.lidMapping.getLIDForPN })
      : undefined
  const attrs = { to: toJid, id: core.generateMessageTag(), type: 'subscribe' }
  await core.sendNode({ tag: 'presence', attrs, content })
}

/** Emits "presence.update" for a presence or chatstate stanza. */
export function handlePresenceUpdate(chats: ChatsState, node: BinaryNode): void {
  const { logger, shouldIgnoreJid } = chats.config
  const { tag, attrs, content } = node
  const { from = '', participant = from } = attrs
  if (from !== USER_SERVER_JID && shouldIgnoreJid(from)) return

  const presence = tag === 'presence' ? readPresence(node) : readChatState(node)
  if (presence) emit(chats.core, 'presence.update', { id: from, presences: { [participant]: presence } })
  else logger.error({ tag, attrs, content }, 'recv invalid presence node')
}

/** `last` is "deny" when the user hides their last-seen time. */
const readPresence = ({ attrs: { type, last, count } }: BinaryNode): PresenceData => ({
  lastKnownPresence: type === 'unavailable' ? 'unavailable' : 'available',
  ...(Number(last) && { lastSeen: Number(last) }),
  ...(count && { groupOnlineCount: Number(count) }),
})

function readChatState(node: BinaryNode): PresenceData | undefined {
  const state = getAllBinaryNodeChildren(node)[0]
  if (!state) return undefined
  if (state.attrs.media === 'audio') return { lastKnownPresence: 'recording' }
  return { lastKnownPresence: state.tag === 'paused' ? 'available' : (state.tag as WAPresence) }
}
