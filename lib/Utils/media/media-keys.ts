import { MEDIA_HKDF_KEY_MAPPING, type MediaType } from '../../Defaults/media'
import { StatusError } from '../../Types/status-error'
import { hkdf } from '../common/crypto'

export interface MediaCipherKeys {
  iv: Uint8Array
  cipherKey: Uint8Array
  macKey: Uint8Array
}

/** A media type with an empty label leaves two spaces in the info. */
export const hkdfInfoKey = (type: MediaType): string => `WhatsApp ${MEDIA_HKDF_KEY_MAPPING[type]} Keys`

/** A message that was stored as JSON has its key in base64, with or without a data URL prefix. */
export const mediaKeyBytes = (mediaKey: Uint8Array | string): Uint8Array =>
  typeof mediaKey === 'string' ? Buffer.from(mediaKey.replace('data:;base64,', ''), 'base64') : mediaKey

/** Expands a message's 32-byte media key. */
export function getMediaKeys(mediaKey: Uint8Array | string | null | undefined, type: MediaType): MediaCipherKeys {
  if (!mediaKey) throw new StatusError('Cannot derive from empty media key')
  const expanded = hkdf(mediaKeyBytes(mediaKey), 112, { info: hkdfInfoKey(type) })
  return { iv: expanded.subarray(0, 16), cipherKey: expanded.subarray(16, 48), macKey: expanded.subarray(48, 80) }
}
