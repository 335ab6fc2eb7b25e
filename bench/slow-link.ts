/*
 * Times two batches of invitations over a throttled connection and reports how much longer the
 * picture batch takes than the text batch. The service starts first, then the link is placed in
 * front of its chat and media hosts, and the runtime starts last with the link's chat address in
 * its environment. Because the result is a ratio of two batches on the same link, it says how much
 * a picture adds.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Payload, startRuntimeProcess } from '../dev/runtime-process'
import { startService } from '../dev/service'
import { makeSlowLink } from '../dev/slow-link'
import { makePicture } from './invitations'
import type { Measurement } from './measure'

const GUESTS = 20

/** A picture for many guests, through the built runtime on a mobile link of 1 Mbit/s: it has to be uploaded once. */
export default async function measureSlowLink(): Promise<Measurement[]> {
  const place = mkdtempSync(join(tmpdir(), 'slow-link-'))
  const service = await startService()
  // 125 bytes per ms are 125,000 bytes, or 1,000,000 bits, per second.
  const link = makeSlowLink({ bytesPerMs: 125, latencyMs: 50 })
  const chatUrl = new URL(service.url)
  chatUrl.host = await link.to(chatUrl.host)
  for (const host of service.media.hosts) host.hostname = await link.to(host.hostname)
  const runtime = startRuntimeProcess(place, { ...service.environment, ZODADEZ_CHAT_URL: chatUrl.href })
  try {
    await runtime.event('boot')
    await runtime.pair(service.addAccount({ phone: '972501234567' }))
    const phones = Array.from({ length: 2 * GUESTS }, (_, at) => `${972500000000 + at}`)
    for (const phone of phones) service.addAccount({ phone })

    const timeInvitations = async (to: string[], command: string, payload: Payload) => {
      const start = performance.now()
      const replies = await Promise.all(to.map(phone => runtime.ask(command, { phone, text: 'Come!', ...payload })))
      const failed = replies.find(({ ok }) => !ok)
      if (failed) throw new Error(`an invitation was not sent: ${failed.error}`)
      return performance.now() - start
    }
    // Each batch takes its own half of the 40 numbers, so the pictures do not go to guests whom
    // the texts have already reached.
    const textMs = await timeInvitations(phones.slice(GUESTS), 'sendText', {})
    await runtime.ask('setImage', { imageBase64: makePicture().toString('base64'), mimeType: 'image/png' })
    const pictureMs = await timeInvitations(phones.slice(0, GUESTS), 'sendImage', { useCachedImage: true })
    return [{ name: 'invitation by shared picture, beside text', value: pictureMs / textMs, limit: 3 }]
  } finally {
    // Waits for the runtime to exit before its folder is removed below.
    await runtime.kill()
    link.stop()
    await service.stop()
    rmSync(place, { recursive: true, force: true })
  }
}
