import jsQR from 'jsqr'
import { PNG } from 'pngjs'

/** The contents of a pairing QR code. */
export interface QrCodeContents {
  /** Identifies the waiting client to the service. */
  ref: string
  noiseKey: Buffer
  identityKey: Buffer
  /** The HMAC key that protects the device identity on its way through the service. */
  secret: Buffer
  platform: string
}

/** Parses a QR code, given as a PNG data URL or as the decoded string. */
export function readQrCode(pictureOrText: string): QrCodeContents {
  const text = pictureOrText.startsWith('data:') ? scan(pictureOrText) : pictureOrText
  const fields = text.slice(text.indexOf('#') + 1).split(',')
  const [ref, noiseKey, identityKey, secret, platform] = fields
  if (!ref || !noiseKey || !identityKey || !secret || !platform || fields.length !== 5) {
    throw new Error(`not a pairing QR code: ${text}`)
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
