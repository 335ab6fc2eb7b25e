import type { WAMediaUpload } from '../../Types/message-content'
import { StatusError } from '../../Types/status-error'
import { buildTcTokenFromJid } from '../../Utils/keys/tc-token-utils'
import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import { isLidUser, isPnUser, jidNormalizedUser, USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { CoreSocket } from '../core'
import { queryAnswered } from '../query-answered'
import type { ChatsState } from './state'

/** Sets our "about" text. */
export async function updateProfileStatus(core: CoreSocket, status: string): Promise<void> {
  await queryAnswered(core, {
    tag: 'iq',
    attrs: { to: USER_SERVER_JID, type: 'set', xmlns: 'status' },
    content: [{ tag: 'status', attrs: {}, content: Buffer.from(status) }],
  })
}

/** Sets our own or a group's profile picture, cropped to `dimensions`. */
export async function updateProfilePicture(
  core: CoreSocket,
  jid: string,
  content: WAMediaUpload,
  dimensions?: { width?: number; height?: number },
): Promise<void> {
  const target = pictureTarget(core, jid)
  const { generateProfilePicture } = await import('../../Utils/media/thumbnails')
  const { img } = await generateProfilePicture(content, dimensions)
  await setPicture(core, target, [{ tag: 'picture', attrs: { type: 'image' }, content: img }])
}

export async function removeProfilePicture(core: CoreSocket, jid: string): Promise<void> {
  await setPicture(core, pictureTarget(core, jid))
}

async function setPicture(core: CoreSocket, target: string | undefined, content?: BinaryNode[]): Promise<void> {
  const attrs = { to: USER_SERVER_JID, type: 'set', xmlns: 'w:profile:picture', target }
  await queryAnswered(core, { tag: 'iq', attrs, content })
}

/** The IQ's `target`, which is omitted for our own account. */
function pictureTarget({ authState }: CoreSocket, jid: string): string | undefined {
  if (!jid) {
    throw new StatusError(
      'Illegal no-jid profile update. Please specify either your ID or the ID of the chat you wish to update',
    )
  }
  const target = jidNormalizedUser(jid)
  return target === jidNormalizedUser(authState.creds.me?.id) ? undefined : target
}

/**
 * The URL of a profile picture: a small "preview" or the full "image". Returns `undefined` if there is no reply or no
 * URL in it; an error reply rejects.
 */
export async function profilePictureUrl(
  { core, serverProps }: ChatsState,
  jid: string,
  type: 'preview' | 'image' = 'preview',
  timeoutMs?: number,
): Promise<string | undefined> {
  const { authState, signalRepository } = core
  const { me } = authState.creds
  const target = jidNormalizedUser(jid)
  const picture: BinaryNode = { tag: 'picture', attrs: { type, query: 'url' } }

  // The server does not answer a request for our own picture if it carries a tctoken
  const isOwn = [me?.id, me?.lid].some(own => own && jidNormalizedUser(own) === target)
  const wantsToken = serverProps.profilePicPrivacyToken && (isPnUser(target) || isLidUser(target)) && !isOwn
  const content = wantsToken
    ? await buildTcTokenFromJid({
        authState,
        jid: target,
        baseContent: [picture],
        getLIDForPN: signalRepository.lidMapping.getLIDForPN,
      })
    : [picture]
  const attrs = { target, to: USER_SERVER_JID, type: 'get', xmlns: 'w:profile:picture' }
  const answer = await core.query({ tag: 'iq', attrs, content }, timeoutMs)
  return getBinaryNodeChild(answer, 'picture')?.attrs.url
}
