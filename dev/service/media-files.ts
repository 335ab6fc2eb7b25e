import { createCipheriv, createDecipheriv, createHash, createHmac, hkdfSync, randomBytes } from 'node:crypto'
import type { proto } from '../../ZIZidur'

/** The fields of a media message that describe its file. */
interface Attachment {
  directPath?: string | null
  url?: string | null
  mediaKey?: Uint8Array | null
  fileSha256?: Uint8Array | null
  fileEncSha256?: Uint8Array | null
  fileLength?: number | { toString(): string } | null
}

/** The media message types, each with its name in the HKDF info string. */
const KINDS = {
  imageMessage: 'Image',
  stickerMessage: 'Image',
  videoMessage: 'Video',
  audioMessage: 'Audio',
  documentMessage: 'Document',
} as const

const MAC_LENGTH = 10

export type MediaFiles = ReturnType<typeof createMediaFiles>

/** The uploaded files, still encrypted. */
export function createMediaFiles() {
  /** By direct path. */
  const files = new Map<string, Buffer>()
  /** A cache of plaintexts, since many guests get the same picture. */
  const opened = new Map<string, Buffer>()

  return {
    files,
    /** Decrypts a message's media, if it has any. Throws when the file is missing or does not match the message. */
    open(message: proto.Message): Buffer | undefined {
      const kind = (Object.keys(KINDS) as (keyof typeof KINDS)[]).find(name => message[name])
      if (!kind) return undefined
      const attachment: Attachment = message[kind]!
      const file = files.get(`${attachment.directPath}`)
      if (!file) throw new Error(`no file at ${attachment.directPath}`)
      const id = JSON.stringify([kind, attachment])
      const plain = opened.get(id) ?? openFile(file, attachment, KINDS[kind])
      opened.set(id, plain)
      return plain
    },
    /** Encrypts a file and stores it on the media hosts. `infoName` is its type's name in the HKDF info string. */
    publish(plain: Uint8Array, infoName: string) {
      const mediaKey = randomBytes(32)
      const { iv, cipherKey, macOf } = deriveKeys(mediaKey, infoName)
      const cipher = createCipheriv('aes-256-cbc', cipherKey, iv)
      const ciphertext = Buffer.concat([cipher.update(plain), cipher.final()])
      const file = Buffer.concat([ciphertext, macOf(ciphertext)])
      const directPath = `/v/${mediaKey.toString('hex')}`
      files.set(directPath, file)
      return { mediaKey, directPath, fileLength: plain.length, fileSha256: hash(plain), fileEncSha256: hash(file) }
    },
  }
}

function openFile(file: Buffer, attachment: Attachment, infoName: string): Buffer {
  const { iv, cipherKey, macOf } = deriveKeys(attachment.mediaKey ?? Buffer.alloc(0), infoName)
  const ciphertext = file.subarray(0, -MAC_LENGTH)
  const decipher = createDecipheriv('aes-256-cbc', cipherKey, iv)
  const plain = Buffer.concat([decipher.update(ciphertext), decipher.final()])

  const checks = {
    MAC: macOf(ciphertext).equals(file.subarray(-MAC_LENGTH)),
    fileEncSha256: isHashOf(file, attachment.fileEncSha256),
    fileSha256: isHashOf(plain, attachment.fileSha256),
    fileLength: `${attachment.fileLength}` === `${plain.length}`,
    url: !attachment.url || new URL(attachment.url).pathname === attachment.directPath,
  }
  const wrong = Object.entries(checks).flatMap(([name, passed]) => (passed ? [] : [name]))
  if (wrong.length) throw new Error(`the file does not match the message: ${wrong.join(', ')}`)
  return plain
}

function deriveKeys(mediaKey: Uint8Array, infoName: string) {
  const keys = Buffer.from(hkdfSync('sha256', mediaKey, '', `WhatsApp ${infoName} Keys`, 112))
  const iv = keys.subarray(0, 16)
  return {
    iv,
    cipherKey: keys.subarray(16, 48),
    macOf: (ciphertext: Uint8Array) =>
      createHmac('sha256', keys.subarray(48, 80)).update(iv).update(ciphertext).digest().subarray(0, MAC_LENGTH),
  }
}

const hash = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest()

const isHashOf = (bytes: Uint8Array, expected: Uint8Array | null | undefined) =>
  !!expected && hash(bytes).equals(expected)
