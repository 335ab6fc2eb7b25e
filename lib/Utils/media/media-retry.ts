import { randomBytes } from 'node:crypto'
import { proto } from '../../../ZIZidur'
import type { EventEmitter, ZodadezEventMap } from '../../Types/events'
import type { Logger } from '../../Types/logger'
import type { WAMessageKey } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { getBinaryNodeChild, getBinaryNodeChildBuffer } from '../../WABinary/generic-utils'
import { jidNormalizedUser } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { bindWaitForEvent } from '../common/connection-events'
import { aesDecryptGCM, aesEncryptGCM, hkdf } from '../common/crypto'
import { getUrlFromDirectPath } from './media-download'
import { mediaKeyBytes } from './media-keys'

/** The phone's answer to a re-upload request. */
export type MediaRetryUpdate = ZodadezEventMap['messages.media-update'][number]

const { ResultType } = proto.MediaRetryNotification

export const MEDIA_RETRY_STATUS_MAP: Readonly<Record<number, number>> = {
  [ResultType.SUCCESS]: 200,
  [ResultType.DECRYPTION_ERROR]: 412,
  [ResultType.NOT_FOUND]: 404,
  [ResultType.GENERAL_ERROR]: 418,
}

export const getStatusCodeForMediaRetry = (result: number): number | undefined => MEDIA_RETRY_STATUS_MAP[result]

const getMediaRetryKey = (mediaKey: Uint8Array) =>
  hkdf(mediaKeyBytes(mediaKey), 32, { info: 'WhatsApp Media Retry Notification' })

/** The receipt that asks the account's phone to upload a message's file again. */
export function encryptMediaRetryRequest(key: WAMessageKey, mediaKey: Uint8Array, meId: string): BinaryNode {
  const id = key.id ?? ''
  const iv = randomBytes(12)
  const receipt = proto.ServerErrorReceipt.encode({ stanzaId: id }).finish()
  const ciphertext = aesEncryptGCM(receipt, getMediaRetryKey(mediaKey), iv, Buffer.from(id))
  return {
    tag: 'receipt',
    attrs: { id, to: jidNormalizedUser(meId), type: 'server-error' },
    content: [
      {
        tag: 'encrypt',
        attrs: {},
        content: [
          { tag: 'enc_p', attrs: {}, content: ciphertext },
          { tag: 'enc_iv', attrs: {}, content: iv },
        ],
      },
      {
        tag: 'rmr',
        attrs: {
          jid: key.remoteJid ?? undefined,
          from_me: String(!!key.fromMe),
          participant: key.participant || undefined,
        },
      },
    ],
  }
}

/** Parses the phone's answer, without decrypting it. */
export function decodeMediaRetryNode(node: BinaryNode): MediaRetryUpdate {
  const rmr = getBinaryNodeChild(node, 'rmr')
  if (!rmr) throw new Error('The answer to a media retry names no message')
  const { jid: remoteJid, from_me, participant } = rmr.attrs
  const key = { id: node.attrs.id, remoteJid, fromMe: from_me === 'true', participant }

  const refusal = getBinaryNodeChild(node, 'error')
  if (refusal) {
    const code = Number(refusal.attrs.code)
    const statusCode = getStatusCodeForMediaRetry(code)
    return { key, error: new StatusError(`Failed to re-upload media (${code})`, { statusCode, data: refusal.attrs }) }
  }

  const encrypt = getBinaryNodeChild(node, 'encrypt')
  const ciphertext = getBinaryNodeChildBuffer(encrypt, 'enc_p')
  const iv = getBinaryNodeChildBuffer(encrypt, 'enc_iv')
  if (ciphertext && iv) return { key, media: { ciphertext, iv } }
  return { key, error: new StatusError('Failed to re-upload media (missing ciphertext)', { statusCode: 404 }) }
}

export function decryptMediaRetryData(
  { ciphertext, iv }: NonNullable<MediaRetryUpdate['media']>,
  mediaKey: Uint8Array,
  messageId: string,
): proto.MediaRetryNotification {
  const plaintext = aesDecryptGCM(ciphertext, getMediaRetryKey(mediaKey), iv, Buffer.from(messageId))
  return proto.MediaRetryNotification.decode(plaintext)
}

/** A phone that is out of reach never answers. */
const PHONE_ANSWER_LIMIT_MS = 60_000

/**
 * Asks the account's phone to re-upload a message's media, and sets the new `url` and `directPath` in `content`. On
 * failure `content` is unchanged.
 */
export async function renewMediaLocation(
  key: WAMessageKey,
  content: { mediaKey?: Uint8Array | null; directPath?: string | null; url?: string | null },
  {
    meId,
    ev,
    sendNode,
    getMediaHost,
    logger,
  }: {
    meId: string
    ev: Pick<EventEmitter, 'on' | 'off'>
    sendNode: (node: BinaryNode) => Promise<void>
    getMediaHost: () => string
    logger?: Logger
  },
): Promise<void> {
  const mediaKey = content.mediaKey ?? Buffer.alloc(0)
  const request = encryptMediaRetryRequest(key, mediaKey, meId)

  let answer: MediaRetryUpdate | undefined
  const isAnswered = async (updates: MediaRetryUpdate[]) => {
    answer = updates.find(update => update.key.id === key.id)
    return !!answer
  }
  // Listen before sending, so that the answer can't be missed
  const answered = bindWaitForEvent(ev, 'messages.media-update')(isAnswered, PHONE_ANSWER_LIMIT_MS)
  await Promise.all([answered, sendNode(request)])

  if (!answer?.media) throw answer?.error ?? new StatusError('The phone gave an empty answer')
  const notification = decryptMediaRetryData(answer.media, mediaKey, key.id ?? '')
  // An absent result is not GENERAL_ERROR, although that is 0
  const result = notification.result ?? -1
  if (result !== ResultType.SUCCESS) {
    throw new StatusError(`Media re-upload failed by device (${ResultType[result]})`, {
      statusCode: getStatusCodeForMediaRetry(result) ?? 404,
      data: notification,
    })
  }
  const directPath = notification.directPath ?? ''
  content.url = getUrlFromDirectPath(directPath, getMediaHost())
  content.directPath = directPath
  logger?.debug('media update successful')
}
