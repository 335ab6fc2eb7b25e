import { createCipheriv, createHmac, randomBytes } from 'node:crypto'

/** Encrypts an answer to a poll or event as the guest's phone does, with HKDF written out. */
export function sealAnswer(
  answer: Uint8Array,
  {
    label,
    id,
    asker,
    author,
    secret,
  }: { label: string; id: string; asker: string; author: string; secret: Uint8Array },
) {
  const hmac = (key: Uint8Array, data: Uint8Array) => createHmac('sha256', key).update(data).digest()
  const info = Buffer.concat([id, asker, author, label].map(part => Buffer.from(part)))
  const key = hmac(hmac(Buffer.alloc(32), secret), Buffer.concat([info, Buffer.of(1)]))
  const encIv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, encIv)
  cipher.setAAD(Buffer.concat([Buffer.from(id), Buffer.of(0), Buffer.from(author)]))
  return { encPayload: Buffer.concat([cipher.update(answer), cipher.final(), cipher.getAuthTag()]), encIv }
}
