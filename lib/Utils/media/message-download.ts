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

/** With these a media host says that it no longer has the file. The phone that has it can upload it again. */
export const REUPLOAD_REQUIRED_STATUS: readonly number[] = [410, 404]

/** Which keys belong to the file of each kind of message. */
const FILES: { [Kind in keyof proto.Message]?: MediaType } = {
  imageMessage: 'image',
  documentMessage: 'document',
  videoMessage: 'video',
  audioMessage: 'audio',
  stickerMessage: 'sticker',
  ptvMessage: 'ptv',
}

/** Kinds that are no file but have a picture beside them. */
const PICTURED: ReadonlySet<string> = new Set<keyof proto.Message>(['extendedTextMessage', 'stickerPackMessage'])

export interface ReuploadContext {
  logger: Logger
  /** Gives the message with the place where its file is now. */
  reuploadRequest: (message: WAMessage) => Promise<WAMessage>
}

/** Gives the plain file that a message tells of. With a context, a file that its host has lost is asked for once. */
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
  if (kind && PICTURED.has(kind)) {
    const { thumbnailDirectPath, mediaKey } = content[kind] as proto.Message.ExtendedTextMessage
    return downloadContentFromMessage({ directPath: thumbnailDirectPath, mediaKey }, 'thumbnail-link', options)
  }
  const mediaType = kind && FILES[kind]
  if (!mediaType) throw new StatusError(`"${kind}" message is not a media message`)
  return downloadContentFromMessage(content[kind] as DownloadableMedia, mediaType, options)
}

type MediaRecord = NonNullable<
  proto.Message['documentMessage' | 'imageMessage' | 'videoMessage' | 'audioMessage' | 'stickerMessage']
>

/** The record that tells of a message's file: the very one, so that it can be corrected in place. */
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
