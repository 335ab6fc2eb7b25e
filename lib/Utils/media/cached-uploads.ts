import { proto } from '../../../ZIZidur'
import type { MediaGenerationOptions } from '../../Types/message-content'
import { isJidNewsletter } from '../../WABinary/jid-utils'
import type { FileDescription, Kind } from './file-description'

export type CachedUpload = NonNullable<ReturnType<typeof cachedUploadOf>>

/** The entry of a file in the caller's `mediaCache`, if there is a cache. `source` is a URL, or the hash of bytes. */
export function cachedUploadOf(
  source: string | undefined,
  kind: Kind,
  { mediaCache, jid, mediaTypeOverride, logger }: MediaGenerationOptions,
) {
  if (!source || !mediaCache) return undefined
  // How the file was encrypted: the same source may be sent in several ways
  const variant = isJidNewsletter(jid) ? 'plain' : mediaTypeOverride
  const key = [kind, variant, source].filter(Boolean).join(':')
  return {
    async find(): Promise<FileDescription | undefined> {
      const known = await mediaCache.get<Uint8Array>(key)
      if (!known) return undefined
      logger?.debug('got media cache hit')
      return (proto.Message.decode(known)[`${kind}Message`] ?? {}) as FileDescription
    },
    async store(file: object): Promise<void> {
      const message = proto.Message.fromObject({ [`${kind}Message`]: file })
      const encoded = proto.Message.encode(message).finish()
      // A copy: the original is a slice of an 8 kB block, which would stay in memory as long as the entry
      await mediaCache.set(key, Buffer.from(new Uint8Array(encoded).buffer))
      logger?.debug('set cache')
    },
  }
}
