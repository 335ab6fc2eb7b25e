import { PNG } from 'pngjs'
import type { Payload, RuntimeProcess } from './runtime-process'
import type { Service } from './service'

const EVENT = 'Anna and Levi are getting married'

const printStep = (text: string) => console.error(`\n# ${text}`)

/** The demo: pairing, the number check, then a text and a picture to each of three guests. */
export async function inviteGuests(service: Service, runtime: RuntimeProcess): Promise<void> {
  const host = service.addAccount({ phone: '972501234567', name: 'Anna' })
  const guests = ['Dan', 'Maya', 'Noa'].map((name, index) =>
    service.addAccount({ phone: `97250000000${index}`, name, devices: 2 }),
  )

  await runtime.event('boot')
  printStep('The host pairs: the phone scans the QR code, and the runtime connects again.')
  await runtime.pair(host)

  printStep('Which of these numbers have an account?')
  await runtime.ask('checkOnWA', { phones: [...guests.map(({ phone }) => `+${phone}`), '+972509999999'] })

  /** Throws on failure, since `untilRead` below would otherwise wait for ever. */
  const invite = async (name: string, payload: Payload) => {
    const { ok, error } = await runtime.ask(name, payload)
    if (!ok) throw new Error(`${name} failed: ${error}`)
  }
  printStep('Each guest is invited by text, then by picture. "ok" means that the service has acknowledged it.')
  for (const { phone, name } of guests) await invite('sendText', { phone, text: `Dear ${name}, ${EVENT}!` })
  await runtime.ask('setImage', { imageBase64: invitationCard().toString('base64'), mimeType: 'image/png' })
  await Promise.all(guests.map(({ phone }) => invite('sendImage', { phone, text: EVENT, useCachedImage: true })))

  for (const guest of guests) {
    // Two messages on two devices each.
    const readings = await guest.untilRead(4)
    printStep(`${guest.name} received:`)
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

/** Prints a channel line with its QR data URL shortened. Skips info logs, which "getRecentLogs" still returns. */
export function showAbridged(line: string): void {
  const { name, payload } = JSON.parse(line)
  if (name === 'log' && payload.level === 'info') return
  console.log(JSON.stringify({ name, payload }, (key, value) => (key === 'qrDataUrl' ? abridge(value) : value)))
}

const abridge = (text: string) => `${text.slice(0, 30)}… (${text.length} characters)`

const EXPECTED = [
  // The stream error that ends a pairing
  '{"tag":"stream:error","attrs":{"code":"515"}}',
  // The wait for a history that does not come
  'Timeout in AwaitingInitialSync',
  // An invitation to a number without an account, which the reply tells too
  'has no device to write to',
]

export function showEngineLog(line: string): void {
  if (!EXPECTED.some(text => line.includes(text))) console.error(line)
}
