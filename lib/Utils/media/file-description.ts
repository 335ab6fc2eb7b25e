import { LRUCache } from 'lru-cache'
import type { proto } from '../../../ZIZidur'
import type { Logger } from '../../Types/logger'
import { statusCodeOf } from '../../Types/status-error'
import { getAudioDuration, getAudioWaveform } from './audio-metadata'
import { readPictureHeader } from './picture-header'
import { generateThumbnail, readAll } from './thumbnails'

/** If a content has several of these, the last one wins. */
export const KINDS = ['image', 'video', 'document', 'audio', 'sticker'] as const
export type Kind = (typeof KINDS)[number]

/** The message fields that depend on the file alone, and are the same in every message with it. */
export type FileDescription = proto.Message.ImageMessage & proto.Message.VideoMessage & proto.Message.AudioMessage

/** What to extract from a file. With the thumbnail comes the size of the picture. */
export type WantedExtras = Record<'thumbnail' | 'duration' | 'waveform', boolean>

/** Of recently sent files, also of broken ones: decoding one is costly, and all guests get the same. */
const descriptions = new LRUCache<string, Promise<FileDescription>>({ max: 16 })

/** Extracts a file's metadata. All of it is optional: on an error the rest is left out, and this never rejects. */
export function describeFile(
  file: Uint8Array | string,
  fileSha256B64: string,
  kind: Kind,
  wanted: WantedExtras,
  logger?: Logger,
): Promise<FileDescription> {
  const id = [kind, ...Object.values(wanted), fileSha256B64].join()
  const known = descriptions.get(id)
  if (known) return known

  const description: FileDescription = {}
  const describing = extract(description, file, kind, wanted, logger)
    .catch(error => {
      logger?.warn({ trace: error.stack }, 'failed to obtain extra info')
      if (isTransient(error)) descriptions.delete(id)
    })
    .then(() => description)
  descriptions.set(id, describing)
  return describing
}

async function extract(
  description: FileDescription,
  file: Uint8Array | string,
  kind: Kind,
  wanted: WantedExtras,
  logger?: Logger,
): Promise<void> {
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
}

/** No fault of the file: the worker timed out (as in a suspended process) or died, or a system call failed. */
export const isTransient = (error: NodeJS.ErrnoException): boolean =>
  [408, 503].includes(statusCodeOf(error) ?? 0) || !!error.syscall
