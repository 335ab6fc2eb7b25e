import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PNG } from 'pngjs'
import { expect, it } from 'vitest'
import { startRuntimeProcess } from '../dev/runtime-process'
import { startService } from '../dev/service'

it('invites by text and by picture, and tells why an invitation was not sent', async () => {
  const service = await startService()
  const host = service.addAccount({ phone: '972501234567' })
  const guest = service.addAccount({ phone: '972500000001', devices: 2 })
  const place = mkdtempSync(join(tmpdir(), 'phone-'))
  const runtime = startRuntimeProcess(place, service.environment)
  await runtime.event('boot')
  await runtime.pair(host)

  const invite = (phone = guest.phone) => runtime.ask('sendText', { phone, text: 'Come!' })
  expect(await invite('972509999999')).toMatchObject({
    ok: false,
    error: '972509999999@s.whatsapp.net has no device to write to',
  })
  const empty = await runtime.ask('sendText', { phone: guest.phone, text: '' })
  expect(empty).toMatchObject({ ok: false, error: 'Invalid media type' })
  service.refuse('usync/usync', 503, { text: 'not now', times: 1 })
  expect(await invite()).toMatchObject({ ok: false, error: 'not now' })
  guest.requiresToken = true
  expect(await invite()).toMatchObject({ ok: false, error: 'the service refused the message (463)' })
  guest.requiresToken = false
  expect(await invite()).toMatchObject({ ok: true })

  const picture = PNG.sync.write(new PNG({ width: 64, height: 48 }))
  runtime.command('setImage', { imageBase64: picture.toString('base64'), mimeType: 'image/png' })
  const sendPicture = (own = {}) =>
    runtime.ask('sendImage', { phone: guest.phone, text: 'Come!', useCachedImage: true, ...own })
  expect(await sendPicture()).toMatchObject({ ok: true })
  const { ok, messageId } = await sendPicture()
  expect(ok).toBe(true)
  const readings = await guest.untilRead(6)
  expect(readings.map(({ media }) => media)).toEqual([undefined, undefined, picture, picture, picture, picture])
  expect(readings.at(-1)?.id).toBe(messageId)
  expect(readings.at(-1)?.message.imageMessage?.jpegThumbnail?.length).toBeGreaterThan(0)

  const another = PNG.sync.write(new PNG({ width: 48, height: 64 }))
  await sendPicture({ useCachedImage: false, imageBase64: another.toString('base64') })
  expect((await guest.untilRead(8)).at(-1)?.media).toEqual(another)
  const [mediaHost] = service.media.hosts
  expect([mediaHost?.requests.length, mediaHost?.connections]).toEqual([2, 1])

  expect([...guest.unreadable, ...host.unreadable, ...service.complaints]).toEqual([])
  await runtime.kill()
  await service.stop()
  rmSync(place, { recursive: true })
})
