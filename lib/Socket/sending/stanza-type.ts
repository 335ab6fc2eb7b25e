import type { MessageContent } from '../../Types/message'
import { normalizeMessageContent } from '../../Utils/records/message-records'

type Names = Partial<Record<keyof MessageContent, string>>

/** The `mediatype` attribute for each message type. */
const MEDIA_TYPES: Names = {
  imageMessage: 'image',
  videoMessage: 'video',
  audioMessage: 'audio',
  contactMessage: 'vcard',
  documentMessage: 'document',
  contactsArrayMessage: 'contact_array',
  liveLocationMessage: 'livelocation',
  stickerMessage: 'sticker',
  listMessage: 'list',
  listResponseMessage: 'list_response',
  buttonsResponseMessage: 'buttons_response',
  orderMessage: 'order',
  productMessage: 'product',
  interactiveResponseMessage: 'native_flow_response',
  groupInviteMessage: 'url',
}

const OTHER_TYPES: Names = {
  reactionMessage: 'reaction',
  encReactionMessage: 'reaction',
  pollCreationMessage: 'poll',
  pollCreationMessageV2: 'poll',
  pollCreationMessageV3: 'poll',
  pollUpdateMessage: 'poll',
  eventMessage: 'event',
}

const nameIn = (names: Names, message: MessageContent) =>
  Object.entries(names).find(([kind]) => message[kind as keyof MessageContent])?.[1]

/** Does not unwrap: media inside a view-once or ephemeral wrapper has no media type. */
export function getMediaType(message: MessageContent): string | undefined {
  if (message.videoMessage?.gifPlayback) return 'gif'
  if (message.audioMessage?.ptt) return 'ptt'
  return nameIn(MEDIA_TYPES, message)
}

/** Unwraps first: a view-once image is "media" too. */
export function getMessageType(message: MessageContent): string {
  const content = normalizeMessageContent(message) ?? {}
  return nameIn(OTHER_TYPES, content) ?? (getMediaType(content) ? 'media' : 'text')
}
