import { WA_DEFAULT_EPHEMERAL } from '../../Defaults/constants'
import type { WAMessage } from '../../Types/message'
import type { AnyMessageContent, MessageFromContentOptions } from '../../Types/message-content'
import { generateMessageIDV2 } from '../../Utils/common/identifiers'
import { assertMeId } from '../../Utils/keys/auth-utils'
import { generateWAMessage } from '../../Utils/outgoing/messages'
import { getUrlInfo } from '../../Utils/preview/link-preview'
import { isJidGroup } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { RelayMessageOptions } from './outgoing'
import { relayMessage } from './relay'
import type { SendingState } from './state'

export type MiscMessageGenerationOptions = Partial<MessageFromContentOptions> &
  Pick<RelayMessageOptions, 'useCachedGroupMetadata' | 'statusJidList'>

/**
 * Builds and sends a message, and resolves with it once the stanza is written, before the server's ack. Returns
 * `undefined` for `disappearingMessagesInChat` in a group, which is a setting and not a message.
 */
export async function sendMessage(
  sending: SendingState,
  jid: string,
  content: AnyMessageContent,
  options: MiscMessageGenerationOptions = {},
): Promise<WAMessage | undefined> {
  const { inner } = sending
  const userJid = assertMeId(inner.authState.creds)
  const { disappearingMessagesInChat: disappearing } = content
  if (disappearing !== undefined && isJidGroup(jid)) {
    await inner.groupToggleEphemeral(jid, disappearing === true ? WA_DEFAULT_EPHEMERAL : Number(disappearing))
    return undefined
  }

  const message = await generateWAMessage(jid, content, { ...generationOptions(sending, userJid), ...options })
  await relayMessage(sending, jid, message.message ?? {}, {
    messageId: message.key.id ?? undefined,
    useCachedGroupMetadata: options.useCachedGroupMetadata,
    statusJidList: options.statusJidList,
    ...extrasOf(content),
  })
  if (sending.config.emitOwnEvents) process.nextTick(upsertOwn, sending, message)
  return message
}

const generationOptions = (
  { inner, config, waUploadToServer: upload }: SendingState,
  userJid: string,
): MessageFromContentOptions => ({
  logger: config.logger,
  userJid,
  getUrlInfo: text =>
    getUrlInfo(text, {
      thumbnailWidth: config.linkPreviewImageThumbnailWidth,
      fetchOpts: config.options,
      logger: config.logger,
      uploadImage: config.generateHighQualityLinkPreview ? upload : undefined,
    }),
  getProfilePicUrl: inner.profilePictureUrl,
  getCallLink: inner.createCallLink,
  upload,
  mediaCache: config.mediaCache,
  options: config.options,
  messageId: generateMessageIDV2(userJid),
})

/** The stanza attributes and `meta` nodes that mark deletes, edits, pins, polls and events for the server. */
function extrasOf({
  delete: deleted,
  edit,
  pin,
  poll,
  event,
}: AnyMessageContent): Pick<RelayMessageOptions, 'additionalAttributes' | 'additionalNodes'> {
  const meta = (attrs: BinaryNode['attrs']) => ({ additionalNodes: [{ tag: 'meta', attrs }] })
  // 8 is an admin revoking someone else's message, 7 a sender revoking their own
  if (deleted) return { additionalAttributes: { edit: isJidGroup(deleted.remoteJid) && !deleted.fromMe ? '8' : '7' } }
  if (edit) return { additionalAttributes: { edit: '1' } }
  if (pin) return { additionalAttributes: { edit: '2' } }
  if (poll) return meta({ polltype: 'creation' })
  if (event) return meta({ event_type: 'creation' })
  return {}
}

/** Upserts a sent message like any other. */
async function upsertOwn({ inner }: SendingState, message: WAMessage): Promise<void> {
  try {
    await inner.messageMutex.mutex(() => inner.upsertMessage(message, 'append'))
  } catch (error) {
    inner.onUnexpectedError(error, 'upserting a sent message')
  }
}
