import { createCipheriv, createHash, createHmac, randomBytes } from 'node:crypto'
import { type FileHandle, open } from 'node:fs/promises'
import type { Readable } from 'node:stream'
import type { MediaType } from '../../Defaults/media'
import type { MediaRequestOptions } from '../../Types/http'
import type { Logger } from '../../Types/logger'
import type { WAMediaUpload } from '../../Types/message-content'
import { StatusError } from '../../Types/status-error'
import { abortableWait } from '../common/waiting'
import { IDLE_LIMIT_MS } from './http-download'
import { getMediaKeys } from './media-keys'
import { getStream } from './media-source'
import { removeFiles, temporaryPath } from './temporary-files'

export interface EncryptedMediaFile {
  mediaKey: Uint8Array
  encFilePath: string
  /** The plaintext copy, if one was requested. */
  originalFilePath?: string
  mac: Uint8Array
  fileEncSha256: Uint8Array
  fileSha256: Uint8Array
  /** Of the plaintext. */
  fileLength: number
}

/** An encrypted file is the ciphertext followed by its HMAC, truncated to this length. */
export const MAC_LENGTH = 10

/**
 * Encrypts media under a new key into a temporary file, which the caller must remove. The source is streamed once: that
 * pass encrypts, hashes, and writes the plaintext copy.
 */
export async function encryptedStream(
  media: WAMediaUpload,
  mediaType: MediaType,
  {
    logger,
    saveOriginalFileIfRequired,
    opts,
  }: { logger?: Logger; saveOriginalFileIfRequired?: boolean; opts?: MediaRequestOptions } = {},
): Promise<EncryptedMediaFile> {
  const mediaKey = randomBytes(32)
  const { iv, cipherKey, macKey } = getMediaKeys(mediaKey, mediaType)
  const { stream, type } = await getStream(media, opts)
  logger?.debug('fetched media stream')

  const name = temporaryPath(mediaType)
  const encFilePath = `${name}-enc`
  const originalFilePath = saveOriginalFileIfRequired ? `${name}-original` : undefined
  const lengthLimit = (type === 'remote' && opts?.maxContentLength) || Number.POSITIVE_INFINITY

  const cipher = createCipheriv('aes-256-cbc', cipherKey, iv)
  const hmac = createHmac('sha256', macKey).update(iv)
  const plainHash = createHash('sha256')
  const encryptedHash = createHash('sha256')
  let fileLength = 0

  const mac = await makeFiles(stream, logger, async create => {
    const encrypted = await create(encFilePath)
    const original = originalFilePath && (await create(originalFilePath))
    const writeCiphertext = (ciphertext: Uint8Array) => {
      hmac.update(ciphertext)
      encryptedHash.update(ciphertext)
      return encrypted.appendFile(ciphertext)
    }
    for await (const piece of inPieces(stream, opts?.signal)) {
      fileLength += piece.length
      if (fileLength > lengthLimit) {
        throw new StatusError(`content length exceeded when encrypting "${type}"`, { data: { media, type } })
      }
      plainHash.update(piece)
      if (original) await original.appendFile(piece)
      await writeCiphertext(cipher.update(piece))
    }
    await writeCiphertext(cipher.final())
    const mac = hmac.digest().subarray(0, MAC_LENGTH)
    encryptedHash.update(mac)
    await encrypted.appendFile(mac)
    return mac
  })
  logger?.debug('encrypted data successfully')

  return {
    mediaKey,
    encFilePath,
    ...(originalFilePath && { originalFilePath }),
    mac,
    fileEncSha256: encryptedHash.digest(),
    fileSha256: plainHash.digest(),
    fileLength,
  }
}

/** Copies and hashes media that is uploaded unencrypted into a temporary file, which the caller must remove. */
export async function getRawMediaUploadData(
  media: WAMediaUpload,
  namePrefix: string,
  logger?: Logger,
  signal?: AbortSignal,
): Promise<{ filePath: string; fileSha256: Uint8Array; fileLength: number }> {
  const { stream } = await getStream(media, { signal })
  logger?.debug('got stream for raw upload')

  const filePath = temporaryPath(namePrefix)
  const hash = createHash('sha256')
  let fileLength = 0
  await makeFiles(stream, logger, async create => {
    const file = await create(filePath)
    for await (const piece of inPieces(stream, signal)) {
      fileLength += piece.length
      hash.update(piece)
      await file.appendFile(piece)
    }
  })
  logger?.debug('hashed data for raw upload')
  return { filePath, fileSha256: hash.digest(), fileLength }
}

/** Lets `write` create files, and removes them if it rejects. The files and the source are closed either way. */
async function makeFiles<T>(
  source: Readable,
  logger: Logger | undefined,
  write: (create: (path: string) => Promise<FileHandle>) => Promise<T>,
): Promise<T> {
  const files = new Map<string, FileHandle>()
  const close = () => Promise.all([...files.values()].map(file => file.close()))
  try {
    const result = await write(async path => {
      const file = await open(path, 'wx', 0o600)
      files.set(path, file)
      return file
    })
    await close()
    return result
  } catch (error) {
    await Promise.allSettled([close()])
    await removeFiles([...files.keys()]).catch(err => logger?.error({ err }, 'failed deleting tmp files'))
    throw error
  } finally {
    source.destroy()
  }
}

/** A buffer arrives as one chunk, however large. Slices of this size don't block the event loop for long. */
const PIECE_LENGTH = 256 * 1024

/**
 * Rejects when the socket ends, or the source exceeds the idle timeout. Destroying the stream is not enough: one made
 * from a generator ends only after the generator's next piece.
 */
async function* inPieces(stream: Readable, signal?: AbortSignal): AsyncGenerator<Uint8Array> {
  const source: AsyncIterator<Uint8Array> = stream[Symbol.asyncIterator]()
  for (;;) {
    const next = abortableWait<IteratorResult<Uint8Array>>(signal, IDLE_LIMIT_MS, (resolve, reject) => {
      source.next().then(resolve, reject)
    })
    const { done, value: bytes } = await next
    if (done) return
    for (let start = 0; start < bytes.length; start += PIECE_LENGTH) yield bytes.subarray(start, start + PIECE_LENGTH)
  }
}
