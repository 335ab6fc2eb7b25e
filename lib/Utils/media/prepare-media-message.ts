import { Semaphore } from 'async-mutex'
import { LRUCache } from 'lru-cache'
import { proto } from '../../../ZIZidur'
import { MIMETYPE_MAP } from '../../Defaults/media'
import type { Logger } from '../../Types/logger'
import type { MessageContent } from '../../Types/message'
import type { AnyMessageContent, MediaGenerationOptions, WAMediaUpload } from '../../Types/message-content'
import { StatusError } from '../../Types/status-error'
import { isJidNewsletter } from '../../WABinary/jid-utils'
import { trimUndefined } from '../common/generics'
import { unixTimestampSeconds } from '../common/numbers'
import { getAudioDuration, getAudioWaveform } from './audio-metadata'
import { assertColor } from './colors'
import { encryptedStream, getRawMediaUploadData } from './media-encryption'
import { keepFailure } from './media-source'
import { readPictureHeader } from './picture-header'
import { removeFiles } from './temporary-files'
import { generateThumbnail, readAll } from './thumbnails'

/** Of several kinds in one content the last one counts. */
const KINDS = ['image', 'video', 'document', 'audio', 'sticker'] as const
type Kind = (typeof KINDS)[number]

/** What the content says beside its file. */
type OwnWords = Omit<AnyMessageContent, Kind>

/** What is true of an uploaded file whoever sends it, by the names of the message's fields. */
type FileDescription = proto.Message.ImageMessage & proto.Message.VideoMessage & proto.Message.AudioMessage

/** So much of it the sender may tell. The rest of what a content says belongs to one message. */
const TOLD_OF_FILE = [
  'mimetype',
  'fileName',
  'jpegThumbnail',
  'width',
  'height',
  'seconds',
  'waveform',
  'isAnimated',
] as const satisfies (keyof OwnWords)[]

/** Each message on its way takes files, a connection and memory, and a host sends to a thousand guests at once. */
const PREPARED_AT_ONCE = 8
const preparation = new Semaphore(PREPARED_AT_ONCE)

/** Uploads the file that a content names, encrypted for all but newsletters, and describes it in a message. */
export async function prepareWAMessageMedia(
  content: AnyMessageContent,
  options: MediaGenerationOptions,
): Promise<MessageContent> {
  const kind = KINDS.findLast(kind => content[kind])
  const media = kind && content[kind]
  if (!media) throw new StatusError('Invalid media type', { statusCode: 400 })
  if ('stream' in media) keepFailure(media.stream)

  const own: OwnWords = trimUndefined({
    ...content,
    [kind]: undefined,
    // Null or empty is none, and leaves the default in place
    mimetype: content.mimetype || undefined,
    fileName: content.fileName || undefined,
  })
  const file = await preparation.runExclusive(() => {
    const { signal } = options.options ?? {}
    if (signal?.aborted && 'stream' in media) media.stream.destroy()
    signal?.throwIfAborted()
    return uploadOrRecall(media, kind, own, options)
  })
  const isForNewsletter = isJidNewsletter(options.jid)
  const background = !isForNewsletter && kind === 'audio' && own.ptt && options.backgroundColor
  if (background) options.logger?.debug('computed backgroundColor audio status')
  const record = {
    mimetype: MIMETYPE_MAP[kind],
    ...(kind === 'document' && { fileName: 'file' }),
    ...(background && { backgroundArgb: assertColor(background) }),
    ...(kind === 'sticker' && isForNewsletter && { stickerSentTs: Date.now() }),
    ...describe(file, own),
  }
  return proto.Message.fromObject({ [kind === 'video' && own.ptv ? 'ptvMessage' : `${kind}Message`]: record })
}

/** The sender's word counts, except for a width that they don't know. A height goes with its width. */
const describe = ({ width, height, ...found }: FileDescription, told: OwnWords) => ({
  ...found,
  ...told,
  ...(!told.width && width && { width, height }),
})

/**
 * A file that is named by its URL goes up once, for as long as the cache remembers it. The cache holds what is true of
 * the file alone. How the file was encrypted is part of the key: the same URL may have been sent in several ways.
 */
async function uploadOrRecall(
  media: WAMediaUpload,
  kind: Kind,
  own: OwnWords,
  options: MediaGenerationOptions,
): Promise<FileDescription> {
  const { mediaCache, mediaTypeOverride, jid, logger } = options
  const upload = isJidNewsletter(jid) ? uploadPlain : uploadEncrypted
  const url = 'url' in media && String(media.url)
  if (!url || !mediaCache) return upload(media, kind, own, options)

  const manner = isJidNewsletter(jid) ? 'plain' : mediaTypeOverride
  const cacheableKey = [kind, manner, url].filter(Boolean).join(':')
  const known = await mediaCache.get<Uint8Array>(cacheableKey)
  if (known) {
    logger?.debug('got media cache hit')
    return (proto.Message.decode(known)[`${kind}Message`] ?? {}) as FileDescription
  }
  const file = await upload(media, kind, own, options)
  const told = Object.fromEntries(TOLD_OF_FILE.filter(name => name in own).map(name => [name, own[name]]))
  const message = proto.Message.fromObject({ [`${kind}Message`]: describe(file, told) })
  await mediaCache.set(cacheableKey, proto.Message.encode(message).finish())
  logger?.debug('set cache')
  return file
}

async function uploadPlain(
  media: WAMediaUpload,
  kind: Kind,
  _own: OwnWords,
  { upload, mediaTypeOverride, mediaUploadTimeoutMs: timeoutMs, logger }: MediaGenerationOptions,
): Promise<FileDescription> {
  logger?.info('Preparing raw media for newsletter')
  const { filePath, fileSha256, fileLength } = await getRawMediaUploadData(media, mediaTypeOverride ?? kind, logger)
  try {
    const { mediaUrl, directPath } = await upload(filePath, {
      fileEncSha256B64: base64(fileSha256),
      mediaType: kind,
      timeoutMs,
    })
    return { url: mediaUrl, directPath, fileSha256, fileLength }
  } finally {
    await tidyUp([filePath], logger)
  }
}

type Extra = 'thumbnail' | 'duration' | 'waveform'

async function uploadEncrypted(
  media: WAMediaUpload,
  kind: Kind,
  own: OwnWords,
  { upload, mediaTypeOverride, mediaUploadTimeoutMs: timeoutMs, logger, options: opts }: MediaGenerationOptions,
): Promise<FileDescription> {
  const wanted: Record<Extra, boolean> = {
    thumbnail: (kind === 'image' || kind === 'video') && own.jpegThumbnail === undefined,
    duration: kind === 'audio' && own.seconds === undefined,
    waveform: kind === 'audio' && !!own.ptt && own.waveform === undefined,
  }
  // Bytes can be looked at where they are; only a video's first picture is taken by a program that wants a file
  const bytes = media instanceof Uint8Array && kind !== 'video' ? media : undefined
  const saveOriginalFileIfRequired = !bytes && Object.values(wanted).includes(true)
  const file = await encryptedStream(media, mediaTypeOverride ?? kind, { logger, saveOriginalFileIfRequired, opts })
  const { mediaKey, encFilePath, originalFilePath, fileEncSha256, fileSha256, fileLength } = file

  const id = [kind, ...Object.values(wanted), base64(fileSha256)].join()
  const extras = found.get(id) ?? describeFile(bytes ?? originalFilePath ?? '', kind, { wanted, logger })
  found.set(id, extras)
  try {
    const fileEncSha256B64 = base64(fileEncSha256)
    const { mediaUrl, directPath } = await upload(encFilePath, { fileEncSha256B64, mediaType: kind, timeoutMs })
    logger?.debug({ mediaType: kind }, 'uploaded media')
    return {
      ...(await extras),
      url: mediaUrl,
      directPath,
      mediaKey,
      fileEncSha256,
      fileSha256,
      fileLength,
      mediaKeyTimestamp: unixTimestampSeconds(),
    }
  } finally {
    // The plain copy isn't taken away from under the hands of whoever looks at it
    await extras
    await tidyUp([encFilePath, ...(originalFilePath ? [originalFilePath] : [])], logger)
  }
}

/**
 * What was found out of the files sent last, also when that was nothing. Decoding a picture or a voice note is costly,
 * and all guests get the same one.
 */
const found = new LRUCache<string, Promise<FileDescription>>({ max: 16 })

/** Finds out what can be told of a file before it is opened. A message can do without, so this never fails. */
async function describeFile(
  file: Uint8Array | string,
  kind: Kind,
  { wanted, logger }: { wanted: Record<Extra, boolean>; logger?: Logger },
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
  }
  return description
}

async function tidyUp(paths: string[], logger: Logger | undefined): Promise<void> {
  try {
    await removeFiles(paths)
    logger?.debug('removed tmp files')
  } catch (error) {
    logger?.warn({ trace: (error as Error).stack }, 'failed to remove tmp file')
  }
}

const base64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64')
