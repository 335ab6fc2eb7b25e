import { Semaphore } from 'async-mutex'
import { LRUCache } from 'lru-cache'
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
import { StatusError, statusCodeOf } from '../../Types/status-error'
import { isJidNewsletter } from '../../WABinary/jid-utils'
import { toBase64 } from '../common/base64'
import { trimUndefined } from '../common/generics'
import { unixTimestampSeconds } from '../common/numbers'
import { getAudioDuration, getAudioWaveform } from './audio-metadata'
import { cachedUploads, type FileDescription, KINDS, type Kind, withoutFailures } from './cached-uploads'
import { assertColor } from './colors'
import { encryptedStream, getRawMediaUploadData } from './media-encryption'
import { getStream, ignoreErrorEvent } from './media-source'
import { readPictureHeader } from './picture-header'
import { removeFiles } from './temporary-files'
import { generateThumbnail, readAll } from './thumbnails'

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
  const orderedAt = performance.now()
  const upload: MediaUploadFunction = (path, file) => options.upload(path, { ...file, orderedAt })
  const file = await preparationSlots.runExclusive(async () => {
    const { signal } = options.options ?? {}
    // Opened first, which refuses a stream that another send is reading
    if (signal?.aborted && 'stream' in media) (await getStream(media)).stream.destroy()
    signal?.throwIfAborted()
    return uploadFile(media, kind, own, { ...options, upload })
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

/**
 * With a `mediaCache`, media given by URL is uploaded once. What describes the file is cached too. `uploadEncrypted` has
 * its own way for bytes.
 */
async function uploadFile(
  media: WAMediaUpload,
  kind: Kind,
  own: CallerFields,
  options: MediaGenerationOptions,
): Promise<FileDescription> {
  const upload = isJidNewsletter(options.jid) ? uploadUnencrypted : uploadEncrypted
  const url = 'url' in media && String(media.url)
  if (!url || !options.mediaCache) return upload(media, kind, own, options)

  const callerFields = Object.fromEntries(FILE_FIELDS.filter(name => name in own).map(name => [name, own[name]]))
  return cachedUploads(options.mediaCache, kind, options).findOrAdd(url, async () => {
    const file = await upload(media, kind, own, options)
    return mergeFields(file, callerFields) as FileDescription
  })
}

async function uploadUnencrypted(
  media: WAMediaUpload,
  kind: Kind,
  _own: CallerFields,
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

type Extra = 'thumbnail' | 'duration' | 'waveform'

async function uploadEncrypted(
  media: WAMediaUpload,
  kind: Kind,
  own: CallerFields,
  options: MediaGenerationOptions,
): Promise<FileDescription> {
  const { upload, mediaCache, fileSha256B64, mediaTypeOverride, mediaUploadTimeoutMs: timeoutMs } = options
  const { logger, options: opts } = options
  const wanted: Record<Extra, boolean> = {
    thumbnail: (kind === 'image' || kind === 'video') && own.jpegThumbnail === undefined,
    duration: kind === 'audio' && own.seconds === undefined,
    waveform: kind === 'audio' && !!own.ptt && own.waveform === undefined,
  }
  // Bytes can be inspected in memory; only a video needs a file, for ffmpeg
  const bytes = media instanceof Uint8Array && kind !== 'video' ? media : undefined
  const saveOriginalFileIfRequired = !bytes && Object.values(wanted).includes(true)
  const describeFileOnce = (source: Uint8Array | string, { fileSha256 }: FileDescription) => {
    const id = [kind, ...Object.values(wanted), fileSha256 && toBase64(fileSha256)].join()
    const description = fileDescriptions.get(id) ?? describeFile(source, kind, { id, wanted, logger })
    fileDescriptions.set(id, description)
    return description
  }
  const uploads = bytes && mediaCache && cachedUploads(withoutFailures(mediaCache), kind, options)
  const known = uploads && fileSha256B64 && (await uploads.find(fileSha256B64))
  if (known) return { ...(await describeFileOnce(bytes, known)), ...known }

  const file = await encryptedStream(media, mediaTypeOverride ?? kind, { logger, saveOriginalFileIfRequired, opts })
  const { mediaKey, encFilePath, originalFilePath, fileEncSha256, fileSha256, fileLength } = file
  const extras = describeFileOnce(bytes ?? originalFilePath ?? '', file)
  const describeUpload = ({ mediaUrl: url, directPath }: MediaUploadResult): FileDescription => {
    logger?.debug({ mediaType: kind }, 'uploaded media')
    const mediaKeyTimestamp = unixTimestampSeconds()
    return { url, directPath, mediaKey, fileEncSha256, fileSha256, fileLength, mediaKeyTimestamp }
  }
  let shared: FileDescription | undefined
  const inTurn =
    uploads &&
    (async (send: () => Promise<MediaUploadResult>) => {
      let result: MediaUploadResult = {}
      // Another message may have uploaded the same bytes while this one waited
      shared = await uploads.findOrAdd(toBase64(fileSha256), async () => {
        result = await send()
        return describeUpload(result)
      })
      return result
    })
  try {
    const fileEncSha256B64 = toBase64(fileEncSha256)
    const result = await upload(encFilePath, { fileEncSha256B64, mediaType: kind, timeoutMs, inTurn })
    return { ...(await extras), ...(shared ?? describeUpload(result)) }
  } finally {
    // `describeFile` may still be reading the plaintext copy
    await extras
    await tryRemoveFiles([encFilePath, ...(originalFilePath ? [originalFilePath] : [])], logger)
  }
}

/**
 * The metadata of recently sent files, also of broken ones. Decoding a picture or a voice note is costly, and all
 * guests get the same one.
 */
const fileDescriptions = new LRUCache<string, Promise<FileDescription>>({ max: 16 })

/** Extracts thumbnail, size, duration and waveform, as wanted. All are optional, so this never rejects. */
async function describeFile(
  file: Uint8Array | string,
  kind: Kind,
  { id, wanted, logger }: { id: string; wanted: Record<Extra, boolean>; logger?: Logger },
): Promise<FileDescription> {
  const description: FileDescription = {}
  try {
    if (wanted.thumbnail) {
      const picture = kind === 'image' ? await readAll(file) : undefined
      // The size is known also of a picture that can't be decoded
      if (picture) Object.assign(description, readPictureHeader(picture)?.size)
      const { thumbnail, originalImageDimensions } = await generateThumbnail(picture ?? file, kind, { logger })
      if (thumbnail) description.jpegThumbnail = Buffer.from(thumbnail, 'base64')
      if (originalImageDimensions) {
        Object.assign(description, originalImageDimensions)
        logger?.debug('set dimensions')
      }
      logger?.debug('generated thumbnail')
    }
    if (wanted.duration) {
      const duration = await getAudioDuration(file)
      if (duration !== undefined) description.seconds = Math.floor(duration)
      logger?.debug('computed audio duration')
    }
    if (wanted.waveform) {
      description.waveform = await getAudioWaveform(file, logger)
      logger?.debug('processed waveform')
    }
  } catch (error) {
    logger?.warn({ trace: (error as Error).stack }, 'failed to obtain extra info')
    if (isTransient(error as Error)) fileDescriptions.delete(id)
  }
  return description
}

/** No fault of the file: the worker timed out (as in a suspended process) or died, or a system call failed. */
export const isTransient = (error: NodeJS.ErrnoException): boolean =>
  [408, 503].includes(statusCodeOf(error) ?? 0) || !!error.syscall

async function tryRemoveFiles(paths: string[], logger: Logger | undefined): Promise<void> {
  try {
    await removeFiles(paths)
    logger?.debug('removed tmp files')
  } catch (error) {
    logger?.warn({ trace: (error as Error).stack }, 'failed to remove tmp file')
  }
}
