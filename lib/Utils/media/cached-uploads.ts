import { proto } from '../../../ZIZidur'
import type { MediaGenerationOptions } from '../../Types/message-content'
import { isJidNewsletter } from '../../WABinary/jid-utils'
import { promiseTimeout } from '../common/timing'

/** If a content has several of these, the last one wins. */
export const KINDS = ['image', 'video', 'document', 'audio', 'sticker'] as const
export type Kind = (typeof KINDS)[number]

/** The message fields that depend on the file alone, and are the same in every message with it. */
export type FileDescription = proto.Message.ImageMessage & proto.Message.VideoMessage & proto.Message.AudioMessage

type MediaCache = NonNullable<MediaGenerationOptions['mediaCache']>

/** The uploads in the caller's `mediaCache`. A source is a URL, or the hash of bytes. */
export function cachedUploads(
  cache: MediaCache,
  kind: Kind,
  { jid, mediaTypeOverride, logger }: MediaGenerationOptions,
) {
  // How the file was encrypted: the same source may be sent in several ways
  const variant = isJidNewsletter(jid) ? 'plain' : mediaTypeOverride
  const keyOf = (source: string) => [kind, variant, source].filter(Boolean).join(':')

  const find = async (source: string): Promise<FileDescription | undefined> => {
    const known = await cache.get<Uint8Array>(keyOf(source))
    if (!known) return undefined
    logger?.debug('got media cache hit')
    return (proto.Message.decode(known)[`${kind}Message`] ?? {}) as FileDescription
  }
  return {
    find,
    async findOrAdd(source: string, upload: () => Promise<FileDescription>): Promise<FileDescription> {
      const known = await find(source)
      if (known) return known
      const file = await upload()
      const message = proto.Message.fromObject({ [`${kind}Message`]: file })
      await cache.set(keyOf(source), proto.Message.encode(message).finish())
      logger?.debug('set cache')
      return file
    },
  }
}

const CACHE_TIMEOUT_MS = 5000

/** The same cache, but while it fails or hangs it just knows nothing. For bytes, where it only saves an upload. */
export function withoutFailures(cache: MediaCache): MediaCache {
  const attempt = <T>(access: () => T | Promise<T>) =>
    promiseTimeout<T>(CACHE_TIMEOUT_MS, (resolve, reject) => {
      Promise.resolve(access()).then(resolve, reject)
    }).catch(() => undefined)
  return {
    get: <T>(key: string) => attempt(() => cache.get<T>(key)),
    set: (key, value) => attempt(() => cache.set(key, value)),
  }
}
