import type { Interface } from 'node:readline'
import { PNG } from 'pngjs'
import type { Service } from './service'

interface Runtime {
  /** What the runtime says, a line a message. */
  events: Interface
  say(line: string): void
}

const EVENT = 'Anna and Levi are getting married'

/** Plays one evening of the app's life: pairing, the number check, a text and a picture to each of three guests. */
export async function inviteGuests(service: Service, { events, say }: Runtime): Promise<void> {
  const tell = (text: string) => console.error(`\n# ${text}`)
  const command = (name: string, payload: object = {}) => say(JSON.stringify({ name, payload }))
  const next = (wanted: (name: string, payload: Record<string, unknown>) => boolean) =>
    new Promise<Record<string, unknown>>(resolve => {
      const listen = (line: string) => {
        const { name, payload } = JSON.parse(line)
        if (!wanted(name, payload)) return
        events.off('line', listen)
        resolve(payload)
      }
      events.on('line', listen)
    })
  /** Gives a command and waits for the reply that carries its id. */
  const ask = async (name: string, payload: object) => {
    const requestId = `demo-${++asked}`
    const reply = next((_, { requestId: answered }) => answered === requestId)
    command(name, { ...payload, requestId })
    return reply
  }
  let asked = 0

  const host = service.addAccount({ phone: '972501234567', name: 'Anna' })
  const guests = ['Dan', 'Maya', 'Noa'].map((name, index) =>
    service.addAccount({ phone: `97250000000${index}`, name, devices: 2 }),
  )

  await next(name => name === 'boot')
  tell('The host pairs: the phone scans the QR code.')
  const shown = next((name, { state }) => name === 'connection-update' && state === 'qr')
  const ready = next(name => name === 'ready')
  command('start')
  await host.scan((await shown).qrDataUrl as string)
  await ready

  tell('Which of these numbers have an account?')
  await ask('checkOnWA', { phones: [...guests.map(({ phone }) => `+${phone}`), '+972509999999'] })

  tell('Each guest is invited by text, then by picture.')
  for (const { phone, name } of guests) await ask('sendText', { phone, text: `Dear ${name}, ${EVENT}!` })
  await ask('setImage', { imageBase64: invitationCard().toString('base64'), mimeType: 'image/png' })
  await Promise.all(guests.map(({ phone }) => ask('sendImage', { phone, text: EVENT, useCachedImage: true })))

  for (const guest of guests) {
    // Two messages on two devices each.
    const readings = await guest.hasRead(4)
    tell(`${guest.name} received:`)
    for (const { device, message, media } of readings) {
      const { extendedTextMessage: text, imageMessage: image } = message
      const picture = image && `a picture of ${media?.length} bytes, "${image.caption}"`
      console.error(`  device ${device}: ${picture ?? `"${text?.text ?? message.conversation}"`}`)
    }
  }
}

function invitationCard(): Buffer {
  const card = new PNG({ width: 640, height: 400 })
  for (let i = 0; i < card.data.length; i += 4) {
    const [x, y] = [(i / 4) % card.width, Math.floor(i / 4 / card.width)]
    card.data.set([230 - y / 4, 120 + x / 6, 160, 255], i)
  }
  return PNG.sync.write(card)
}
