import type { WAMediaUpload } from '../../Types/message-content'
import { StatusError } from '../../Types/status-error'
import { buildTcTokenFromJid } from '../../Utils/keys/tc-token-utils'
import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import { isLidUser, isPnUser, jidNormalizedUser, USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { CoreSocket } from '../core'
import { type Querying, queryAnswered } from '../query-answered'
import type { ChatsState } from './state'

/** The text that others see below the name. */
export async function updateProfileStatus(core: Querying, status: string): Promise<void> {
  await queryAnswered(core, {
    tag: 'iq',
    attrs: { to: USER_SERVER_JID, type: 'set', xmlns: 'status' },
    content: [{ tag: 'status', attrs: {}, content: Buffer.from(status) }],
  })
}

type PictureSocket = Pick<CoreSocket, 'query' | 'authState'>

/** Changes the picture of the own account or of a group: bytes, a stream or an address, cut to the given size. */
export async function updateProfilePicture(
  core: PictureSocket,
  jid: string,
  content: WAMediaUpload,
  dimensions?: { width?: number; height?: number },
): Promise<void> {
  const target = pictureTarget(core, jid)
  const { generateProfilePicture } = await import('../../Utils/media/thumbnails')
  const { img } = await generateProfilePicture(content, dimensions)
  await setPicture(core, target, [{ tag: 'picture', attrs: { type: 'image' }, content: img }])
}

export async function removeProfilePicture(core: PictureSocket, jid: string): Promise<void> {
  await setPicture(core, pictureTarget(core, jid))
}

async function setPicture(core: PictureSocket, target: string | undefined, content?: BinaryNode[]): Promise<void> {
  const attrs = { to: USER_SERVER_JID, type: 'set', xmlns: 'w:profile:picture', target }
  await queryAnswered(core, { tag: 'iq', attrs, content })
}

/** Whose picture it is. The service takes a request without a target for one about the own account. */
function pictureTarget({ authState }: PictureSocket, jid: string): string | undefined {
  if (!jid) {
    throw new StatusError(
      'Illegal no-jid profile update. Please specify either your ID or the ID of the chat you wish to update',
    )
  }
  const target = jidNormalizedUser(jid)
  return target === jidNormalizedUser(authState.creds.me?.id) ? undefined : target
}

/** Where a picture can be downloaded: small as a "preview", or the whole "image". Nothing when it is not shown to us. */
export async function profilePictureUrl(
  { core, serverProps }: Pick<ChatsState, 'core' | 'serverProps'>,
  jid: string,
  type: 'preview' | 'image' = 'preview',
  timeoutMs?: number,
): Promise<string | undefined> {
  const { authState, signalRepository } = core
  const { me } = authState.creds
  const target = jidNormalizedUser(jid)
  const picture: BinaryNode = { tag: 'picture', attrs: { type, query: 'url' } }

  // The service leaves a request for the own picture unanswered when it carries a token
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
