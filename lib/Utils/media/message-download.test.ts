/*
 * Checks how `downloadMediaMessage` recovers from a lost file, against a local media service whose
 * `files` map decides which paths exist. A picture is encrypted and served under one path while
 * the message names another, so the first attempt ends in a 404. Messages without media must be
 * refused as well.
 */
import { readFileSync } from 'node:fs'
import { pino } from 'pino'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { type Service, startService } from '../../../dev/service'
import type { WAMessage } from '../../Types/message'
import { encryptedStream } from './media-encryption'
import { downloadMediaMessage } from './message-download'
import { removeFiles } from './temporary-files'

let service: Service
beforeAll(async () => {
  service = await startService()
})
afterAll(() => service.stop())

const key = { remoteJid: 'a', id: '1' }

it('requests one re-upload when the media host has lost the file', async () => {
  const plain = Buffer.from('picture')
  const { encFilePath, mediaKey } = await encryptedStream(plain, 'image')
  service.files.set('/v/new', readFileSync(encFilePath))
  await removeFiles([encFilePath])
  const messageAt = (directPath: string): WAMessage => ({
    key,
    message: {
      imageMessage: { mediaKey, directPath, url: `https://${service.media.hosts[0]?.hostname}/` },
    },
  })

  const reuploadRequest = vi.fn(async () => messageAt('/v/new'))
  const download = () =>
    downloadMediaMessage(messageAt('/v/old'), 'buffer', {}, { logger: pino({ level: 'silent' }), reuploadRequest })
  expect(await download()).toEqual(plain)
  expect(reuploadRequest).toHaveBeenCalledOnce()

  // Nothing is stored under `/v/other`, so the retry fails too. Its 404 goes to the caller instead
  // of causing another request: two downloads, two requests in total. Without a context, the first
  // 404 is final.
  const lost = { output: { statusCode: 404 } }
  reuploadRequest.mockResolvedValue(messageAt('/v/other'))
  await expect(download()).rejects.toMatchObject(lost)
  expect(reuploadRequest).toHaveBeenCalledTimes(2)
  await expect(downloadMediaMessage(messageAt('/v/old'), 'buffer')).rejects.toMatchObject(lost)
})

it('refuses a message that has no file', async () => {
  await expect(downloadMediaMessage({ key, message: { conversation: 'hi' } }, 'stream')).rejects.toThrow(
    '"conversation" message is not a media message',
  )
  // Without any content `openFile` throws one step earlier, before it looks for a media type.
  await expect(downloadMediaMessage({ key }, 'stream')).rejects.toThrow('No message present')
})
