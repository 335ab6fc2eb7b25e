import { randomBytes } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { startService } from '../../../dev/service'
import { proto } from '../../../ZIZidur'
import { aesEncryptGCM, hkdf } from '../../Utils/common/crypto'
import type { BinaryNode } from '../../WABinary/types'
import { linkHost } from './test-host'

test("a media re-upload request updates the path, and rejects on the phone's error or a timeout", async () => {
  const service = await startService()
  const host = service.addAccount({ phone: '491' })
  const connect = await linkHost(service, host)
  const socket = await connect()
  const updates = vi.fn()
  socket.ev.on('messages.update', updates)
  const requests = () => service.received('receipt').filter(receipt => receipt?.attrs.type === 'server-error').length

  const id = '3EB0AB'
  const key = { remoteJid: '492@s.whatsapp.net', id }
  const mediaKey = randomBytes(32)
  const message = { key, message: { imageMessage: { mediaKey, directPath: '/old' } } }
  const phoneSays = async (...answer: BinaryNode[]) => {
    const before = requests()
    const renewal = socket.updateMediaMessage(message)
    await eventually(() => expect(requests()).toBe(before + 1))
    host.notify({ type: 'mediaretry', id }, [{ tag: 'rmr', attrs: { jid: key.remoteJid } }, ...answer])
    return renewal
  }
  await expect(phoneSays({ tag: 'error', attrs: { code: '2' } })).rejects.toMatchObject({ output: { statusCode: 404 } })

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const silence = expect(socket.updateMediaMessage(message)).rejects.toMatchObject({ output: { statusCode: 408 } })
  await vi.advanceTimersByTimeAsync(60_000)
  await silence
  vi.useRealTimers()
  expect(message.message.imageMessage.directPath).toBe('/old')
  expect(updates).not.toHaveBeenCalled()

  const iv = randomBytes(12)
  const notification = proto.MediaRetryNotification.encode({ result: 1, directPath: '/new' }).finish()
  const retryKey = hkdf(mediaKey, 32, { info: 'WhatsApp Media Retry Notification' })
  const content = [
    { tag: 'enc_p', attrs: {}, content: aesEncryptGCM(notification, retryKey, iv, Buffer.from(id)) },
    { tag: 'enc_iv', attrs: {}, content: iv },
  ]
  await phoneSays({ tag: 'encrypt', attrs: {}, content })
  expect(message.message.imageMessage.directPath).toBe('/new')
  await eventually(() => expect(updates.mock.calls).toEqual([[[{ key, update: { message: message.message } }]]]))

  await socket.end()
  expect(service.complaints).toEqual([])
  await service.stop()
})
