import type { Readable } from 'node:stream'
import type { proto } from '../../../ZIZidur'
import type { MediaType } from '../../Defaults/media'
import type { Logger } from '../../Types/logger'
import type { WAMessage } from '../../Types/message'
import type { DownloadableMedia, MediaDownloadOptions } from '../../Types/message-content'
import { StatusError, statusCodeOf } from '../../Types/status-error'
import { extractMessageContent, getContentType } from '../records/message-records'
import { downloadContentFromMessage } from './media-download'
import { toBuffer } from './media-source'

/** The HTTP statuses of a file that the media host no longer has. The phone can re-upload it. */
export const REUPLOAD_REQUIRED_STATUS: readonly number[] = [410, 404]

/** The media type, and so the HKDF info, of each message type. */
const MEDIA_TYPE_OF_MESSAGE: { [Kind in keyof proto.Message]?: MediaType } = {
  imageMessage: 'image',
  documentMessage: 'document',
  videoMessage: 'video',
  audioMessage: 'audio',
  stickerMessage: 'sticker',
  ptvMessage: 'ptv',
}

/** Message types that are not media but have a downloadable thumbnail. */
const WITH_THUMBNAIL: ReadonlySet<string> = new Set<keyof proto.Message>(['extendedTextMessage', 'stickerPackMessage'])

export interface ReuploadContext {
  logger: Logger
  /** Requests a re-upload, and resolves to the message with its new URL. */
  reuploadRequest: (message: WAMessage) => Promise<WAMessage>
}

/** Downloads and decrypts a message's media. With a context, a 404 or 410 causes one re-upload request and a retry. */
export async function downloadMediaMessage<Type extends 'buffer' | 'stream'>(
  message: WAMessage,
  type: Type,
  options?: MediaDownloadOptions,
  context?: ReuploadContext,
): Promise<Type extends 'buffer' ? Buffer : Readable>
export async function downloadMediaMessage(
  message: WAMessage,
  type: 'buffer' | 'stream',
  options: MediaDownloadOptions = {},
  context?: ReuploadContext,
): Promise<Buffer | Readable> {
  const download = async (message: WAMessage) => {
    const stream = await openFile(message, options)
    return type === 'buffer' ? toBuffer(stream) : stream
  }
  try {
    return await download(message)
  } catch (error) {
    if (!context || !REUPLOAD_REQUIRED_STATUS.includes(statusCodeOf(error) ?? 0)) throw error
    context.logger.info({ key: message.key }, 'sending reupload media request...')
    return download(await context.reuploadRequest(message))
  }
}

async function openFile(message: WAMessage, options: MediaDownloadOptions): Promise<Readable> {
  const content = extractMessageContent(message.message)
  if (!content) throw new StatusError('No message present', { statusCode: 400, data: message })
  const kind = getContentType(content)
  if (kind && WITH_THUMBNAIL.has(kind)) {
    const { thumbnailDirectPath, mediaKey } = content[kind] as proto.Message.ExtendedTextMessage
    return downloadContentFromMessage({ directPath: thumbnailDirectPath, mediaKey }, 'thumbnail-link', options)
  }
  const mediaType = kind && MEDIA_TYPE_OF_MESSAGE[kind]
  if (!mediaType) throw new StatusError(`"${kind}" message is not a media message`)
  return downloadContentFromMessage(content[kind] as DownloadableMedia, mediaType, options)
}

type MediaRecord = NonNullable<
  proto.Message['documentMessage' | 'imageMessage' | 'videoMessage' | 'audioMessage' | 'stickerMessage']
>

/** Returns a message's media content by reference, so that it can be updated in place. Throws 400 if it has none. */
export function assertMediaContent(message: proto.Message | null | undefined): MediaRecord {
  const content = extractMessageContent(message)
  const record =
    content?.documentMessage ??
    content?.imageMessage ??
    content?.videoMessage ??
    content?.audioMessage ??
    content?.stickerMessage
  if (!record) throw new StatusError('given message is not a media message', { statusCode: 400, data: content })
  return record
}
