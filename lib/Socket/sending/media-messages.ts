import type { WAMessage } from '../../Types/message'
import { assertMeId } from '../../Utils/keys/auth-utils'
import { renewMediaLocation } from '../../Utils/media/media-retry'
import { assertMediaContent } from '../../Utils/media/message-download'
import { emit } from '../emit'
import type { SendingState } from './state'

/** Asks our phone to re-upload media that has expired, and returns the message, updated in place with the new URL. */
export async function updateMediaMessage(
  { inner, config, getMediaHost }: SendingState,
  message: WAMessage,
): Promise<WAMessage> {
  const content = assertMediaContent(message.message)
  const { ev, sendNode, authState } = inner
  const meId = assertMeId(authState.creds)
  await renewMediaLocation(message.key, content, { meId, ev, sendNode, getMediaHost, logger: config.logger })
  emit(inner, 'messages.update', [{ key: message.key, update: { message: message.message } }])
  return message
}
