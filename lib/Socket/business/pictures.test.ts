import { existsSync } from 'node:fs'
import { mkdir, readFile, rm } from 'node:fs/promises'
import { basename } from 'node:path'
import { Readable } from 'node:stream'
import { expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import type { MediaUploadFunction } from '../../Types/message-content'
import { getStream } from '../../Utils/media/media-source'
import { logger } from '../test-core'
import { uploadingNecessaryImages } from './pictures'

vi.mock('../../Utils/media/media-source', { spy: true })

/** A fake upload whose direct path is the file's content. */
const newUpload = () => vi.fn<MediaUploadFunction>(async path => ({ directPath: `/${await readFile(path, 'utf8')}` }))
const leftOver = (upload: ReturnType<typeof newUpload>) => upload.mock.calls.filter(([path]) => existsSync(path))

test.each([
  'https://evil.example/a.whatsapp.net/1',
  'https://mmg.whatsapp.net.evil.example/1',
  'https://mmg.whatsapp.net@evil.example/1',
  'https://notwhatsapp.net/1',
  'http://mmg.whatsapp.net/1',
  'pictures/a.whatsapp.net.jpg',
])("%s is not the service's own and is uploaded", async url => {
  vi.mocked(getStream).mockResolvedValueOnce({ stream: Readable.from([Buffer.from('copy')]), type: 'remote' })
  expect(await uploadingNecessaryImages([{ url }], newUpload())).toEqual([{ url: 'https://mmg.whatsapp.net/copy' }])
})

test("uploads all but the service's own images, and keeps the order", async () => {
  const upload = newUpload()
  const own = 'https://media.cdn.whatsapp.net/b?x=1'
  const images = [Buffer.from('a'), { url: new URL(own) }, { stream: Readable.from([Buffer.from('c')]) }]
  expect(await uploadingNecessaryImages(images, upload)).toEqual(
    ['https://mmg.whatsapp.net/a', own, 'https://mmg.whatsapp.net/c'].map(url => ({ url })),
  )
  const call = [expect.stringMatching(/^img3EB0/), { mediaType: 'product-catalog-image', timeoutMs: 30_000 }]
  expect(upload.mock.calls.map(([path, options]) => [basename(path), options])).toMatchObject([call, call])
  expect(leftOver(upload)).toEqual([])
})

test('a failed upload leaves no temporary file, neither its own nor that of a slower one', async () => {
  const upload = newUpload()
  upload.mockRejectedValueOnce(new Error('refused'))
  upload.mockImplementationOnce(async () => {
    await eventually(() => expect(leftOver(upload)).toHaveLength(1))
    return { directPath: '/late' }
  })
  await expect(uploadingNecessaryImages([Buffer.from('a'), Buffer.from('b')], upload)).rejects.toThrow('refused')
  expect(upload).toHaveBeenCalledTimes(2)
  expect(leftOver(upload)).toEqual([])
})

test('an image counts as uploaded when its temporary file cannot be deleted', async () => {
  const warn = vi.spyOn(logger, 'warn')
  const upload: MediaUploadFunction = async path => {
    await rm(path)
    await mkdir(path)
    onTestFinished(() => rm(path, { recursive: true }))
    return { directPath: '/a' }
  }
  expect(await uploadingNecessaryImages([Buffer.from('a')], upload, undefined, logger)).toHaveLength(1)
  expect(warn).toHaveBeenCalledOnce()
})
