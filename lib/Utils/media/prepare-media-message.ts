import { Semaphore } from 'async-mutex'
import { proto } from '../../../ZIZidur'
import { MIMETYPE_MAP } from '../../Defaults/media'
import type { Logger } from '../../Types/logger'
import type { MessageContent } from '../../Types/message'
import type {
  AnyMessageContent,
  MediaGenerationOptions,
  MediaUploadFunction,
  MediaUploadResult,
  WAMediaUpload,
} from '../../Types/message-content'
import { StatusError } from '../../Types/status-error'
import { isJidNewsletter } from '../../WABinary/jid-utils'
import { toBase64 } from '../common/base64'
import { trimUndefined } from '../common/generics'
import { unixTimestampSeconds } from '../common/numbers'
import { type CachedUpload, cachedUploadOf } from './cached-uploads'
import { assertColor } from './colors'
import { describeFile, type FileDescription, KINDS, type Kind, type WantedExtras } from './file-description'
import { type EncryptedMediaFile, encryptedStream, getRawMediaUploadData } from './media-encryption'
import { getStream, ignoreErrorEvent } from './media-source'
import { removeFiles } from './temporary-files'

/** The content's fields other than the media itself. */
type CallerFields = Omit<AnyMessageContent, Kind>

/** The caller's fields that describe the file, and are cached with it. All others belong to one message. */
const FILE_FIELDS = [
  'mimetype',
  'fileName',
  'jpegThumbnail',
  'width',
  'height',
  'seconds',
  'waveform',
  'isAnimated',
] as const satisfies (keyof CallerFields)[]

/** Each preparation holds files, a connection and memory, and a host sends to a thousand guests at once. */
const MAX_CONCURRENT_PREPARATIONS = 8
const preparationSlots = new Semaphore(MAX_CONCURRENT_PREPARATIONS)

/** Uploads a content's media, encrypted except for newsletters, and returns the message that refers to it. */
export async function prepareWAMessageMedia(
  content: AnyMessageContent,
  options: MediaGenerationOptions,
): Promise<MessageContent> {
  const kind = KINDS.filter(kind => content[kind]).at(-1)
  const media = kind && content[kind]
  if (!media) throw new StatusError('Invalid media type', { statusCode: 400 })
  if ('stream' in media) ignoreErrorEvent(media.stream)

  const own: CallerFields = trimUndefined({
    ...content,
    [kind]: undefined,
    // `null` or an empty string must not override the default
    mimetype: content.mimetype || undefined,
    fileName: content.fileName || undefined,
  })
  // Taken before the wait for a slot: an outage fails the uploads that were ordered before it
  const orderedAt = performance.now()
  const upload: MediaUploadFunction = (path, file) => options.upload(path, { ...file, orderedAt })
  const file = await preparationSlots.runExclusive(async () => {
    const { signal } = options.options ?? {}
    // Opened first, which refuses a stream that another send is reading
    if (signal?.aborted && 'stream' in media) (await getStream(media)).stream.destroy()
    signal?.throwIfAborted()
    return uploadFile(media, kind, { ...options, upload }, own)
  })
  const isForNewsletter = isJidNewsletter(options.jid)
  const background = !isForNewsletter && kind === 'audio' && own.ptt && options.backgroundColor
  if (background) options.logger?.debug('computed backgroundColor audio status')
  const record = {
    mimetype: MIMETYPE_MAP[kind],
    ...(kind === 'document' && { fileName: 'file' }),
    ...(background && { backgroundArgb: assertColor(background) }),
    ...(kind === 'sticker' && isForNewsletter && { stickerSentTs: Date.now() }),
    ...mergeFields(file, own),
  }
  return proto.Message.fromObject({ [kind === 'video' && own.ptv ? 'ptvMessage' : `${kind}Message`]: record })
}

/** The caller's fields override the detected ones. Without a width from the caller, both dimensions are detected. */
const mergeFields = ({ width, height, ...detected }: FileDescription, callerFields: CallerFields) => ({
  ...detected,
  ...callerFields,
  ...(!callerFields.width && width && { width, height }),
})

/** Media given by URL is looked up in the `mediaCache` before it is read. `uploadEncrypted` looks up bytes. */
async function uploadFile(
  media: WAMediaUpload,
  kind: Kind,
  options: MediaGenerationOptions,
  own: CallerFields,
): Promise<FileDescription> {
  const cached = 'url' in media ? cachedUploadOf(String(media.url), kind, options) : undefined
  const known = cached && (await cached.find())
  if (known) return known

  const upload = isJidNewsletter(options.jid) ? uploadUnencrypted : uploadEncrypted
  const file = await upload(media, kind, options, own)
  const ownFileFields = Object.fromEntries(FILE_FIELDS.filter(name => name in own).map(name => [name, own[name]]))
  await cached?.store(mergeFields(file, ownFileFields))
  return file
}

async function uploadUnencrypted(
  media: WAMediaUpload,
  kind: Kind,
  { upload, mediaTypeOverride, mediaUploadTimeoutMs: timeoutMs, logger, options }: MediaGenerationOptions,
): Promise<FileDescription> {
  logger?.info('Preparing raw media for newsletter')
  const raw = await getRawMediaUploadData(media, mediaTypeOverride ?? kind, logger, options?.signal)
  const { filePath, fileSha256, fileLength } = raw
  try {
    const { mediaUrl, directPath } = await upload(filePath, {
      fileEncSha256B64: toBase64(fileSha256),
      mediaType: kind,
      timeoutMs,
    })
    return { url: mediaUrl, directPath, fileSha256, fileLength }
  } finally {
    await tryRemoveFiles([filePath], logger)
  }
}

async function uploadEncrypted(
  media: WAMediaUpload,
  kind: Kind,
  options: MediaGenerationOptions,
  own: CallerFields,
): Promise<FileDescription> {
  const { fileSha256B64 = '', mediaTypeOverride, logger, options: opts } = options
  const wanted: WantedExtras = {
    thumbnail: (kind === 'image' || kind === 'video') && own.jpegThumbnail === undefined,
    duration: kind === 'audio' && own.seconds === undefined,
    waveform: kind === 'audio' && !!own.ptt && own.waveform === undefined,
  }
  // Bytes are inspected in memory, and looked up by their hash. Not so a video: ffmpeg needs a file
  const bytes = media instanceof Uint8Array && kind !== 'video' ? media : undefined
  const cached = bytes && cachedUploadOf(fileSha256B64, kind, options)
  const known = cached && (await cached.find())
  if (known) return { ...(await describeFile(bytes!, fileSha256B64, kind, wanted, logger)), ...known }

  const saveOriginalFileIfRequired = !bytes && Object.values(wanted).includes(true)
  const file = await encryptedStream(media, mediaTypeOverride ?? kind, { logger, saveOriginalFileIfRequired, opts })
  const { encFilePath, originalFilePath = '', fileSha256 } = file
  const extras = describeFile(bytes ?? originalFilePath, toBase64(fileSha256), kind, wanted, logger)
  try {
    const uploaded = await uploadOnce(file, kind, options, cached)
    return { ...(await extras), ...uploaded }
  } finally {
    // `describeFile` may still be reading the plaintext copy
    await extras
    await tryRemoveFiles([encFilePath, ...(originalFilePath ? [originalFilePath] : [])], logger)
  }
}

/** Uploads an encrypted file, unless `cached` has an upload of the same bytes by the time that the link is free. */
async function uploadOnce(
  { encFilePath, mediaKey, fileEncSha256, fileSha256, fileLength }: EncryptedMediaFile,
  kind: Kind,
  { upload, mediaUploadTimeoutMs: timeoutMs, logger }: MediaGenerationOptions,
  cached: CachedUpload | undefined,
): Promise<FileDescription> {
  const describeUpload = ({ mediaUrl: url, directPath }: MediaUploadResult): FileDescription => {
    logger?.debug({ mediaType: kind }, 'uploaded media')
    const mediaKeyTimestamp = unixTimestampSeconds()
    return { url, directPath, mediaKey, fileEncSha256, fileSha256, fileLength, mediaKeyTimestamp }
  }
  let uploaded: FileDescription | undefined
  // `upload` calls this when the link is free. If a caller's own `upload` does not, its result is described below
  const inTurn = async (send: () => Promise<MediaUploadResult>): Promise<MediaUploadResult> => {
    uploaded = await cached?.find()
    if (uploaded) return {}
    const result = await send()
    uploaded = describeUpload(result)
    await cached?.store(uploaded)
    return result
  }
  const fileEncSha256B64 = toBase64(fileEncSha256)
  const result = await upload(encFilePath, { fileEncSha256B64, mediaType: kind, timeoutMs, inTurn })
  return uploaded ?? describeUpload(result)
}

async function tryRemoveFiles(paths: string[], logger: Logger | undefined): Promise<void> {
  try {
    await removeFiles(paths)
    logger?.debug('removed tmp files')
  } catch (error) {
    logger?.warn({ trace: (error as Error).stack }, 'failed to remove tmp file')
  }
}
