import jsQR from 'jsqr'
import { PNG } from 'pngjs'

/** What a new device shows for the phone to scan. */
export interface PairingCode {
  /** Tells the service which waiting device it is. */
  ref: string
  noiseKey: Buffer
  identityKey: Buffer
  /** Seals the device identity on its way through the service. */
  secret: Buffer
  platform: string
}

/** Reads the picture as a phone's camera would, or the text that such a picture holds. */
export function readPairingCode(pictureOrText: string): PairingCode {
  const text = pictureOrText.startsWith('data:') ? scan(pictureOrText) : pictureOrText
  const fields = text.slice(text.indexOf('#') + 1).split(',')
  const [ref, noiseKey, identityKey, secret, platform] = fields
  if (!ref || !noiseKey || !identityKey || !secret || !platform || fields.length !== 5) {
    throw new Error(`not a pairing code: ${text}`)
  }
  const bytes = (base64: string) => Buffer.from(base64, 'base64')
  return { ref, noiseKey: bytes(noiseKey), identityKey: bytes(identityKey), secret: bytes(secret), platform }
}

function scan(dataUrl: string): string {
  const { data, width, height } = PNG.sync.read(Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64'))
  const code = jsQR(new Uint8ClampedArray(data), width, height)
  if (!code) throw new Error('no QR code in the picture')
  return code.data
}
