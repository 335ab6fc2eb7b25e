import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  type KeyObject,
} from 'node:crypto'

/** Zero-padded to the hash length, so it is the initial handshake hash as it stands. */
const PROTOCOL_NAME = Buffer.from('Noise_XX_25519_AESGCM_SHA256\0\0\0\0')
/** Opens every connection, and is the Noise prologue. Its last byte is the version of the token dictionary. */
export const CONNECTION_HEADER = Buffer.from([87, 65, 6, 3])
const TAG_LENGTH = 16

export interface AgreementKeys {
  publicKey: KeyObject
  privateKey: KeyObject
}

/** The server's Noise static key and its encoded certificate chain. */
export interface ServerIdentity {
  staticKeys: AgreementKeys
  certificates: Uint8Array
}

/** The Noise transport. Each direction has its own nonce counter, which also advances when decryption fails. */
export interface Channel {
  seal(plaintext: Uint8Array): Buffer
  open(ciphertext: Uint8Array): Buffer
}

/** The responder's side of Noise XX up to the server hello; `finish` processes the client's last message. */
export function answerClientHello(clientEphemeral: Uint8Array, { staticKeys, certificates }: ServerIdentity) {
  const ephemeralKeys = generateAgreementKeys()
  const transcript = beginTranscript()
  transcript.mixHash(CONNECTION_HEADER)
  transcript.mixHash(clientEphemeral)

  const ephemeral = publicBytes(ephemeralKeys)
  transcript.mixHash(ephemeral)
  transcript.mixKey(agree(ephemeralKeys, clientEphemeral))
  const encryptedStatic = transcript.seal(publicBytes(staticKeys))
  transcript.mixKey(agree(staticKeys, clientEphemeral))
  const payload = transcript.seal(certificates)

  return {
    serverHello: { ephemeral, static: encryptedStatic, payload },
    finish(clientFinish: { static: Uint8Array; payload: Uint8Array }) {
      const clientStatic = transcript.open(clientFinish.static)
      transcript.mixKey(agree(ephemeralKeys, clientStatic))
      const clientPayload = transcript.open(clientFinish.payload)
      return { clientStatic, clientPayload, channel: transcript.split() }
    },
  }
}

/** The Noise symmetric state: handshake hash, chaining key, cipher key and nonce. */
function beginTranscript() {
  let hash = PROTOCOL_NAME
  let chainingKey = PROTOCOL_NAME
  let key = PROTOCOL_NAME
  let nonce = 0

  const derive = (secret: Uint8Array) => {
    const output = Buffer.from(hkdfSync('sha256', secret, chainingKey, '', 64))
    return [output.subarray(0, 32), output.subarray(32)] as const
  }
  const mixHash = (data: Uint8Array) => {
    hash = createHash('sha256').update(hash).update(data).digest()
  }

  return {
    mixHash,
    mixKey(secret: Uint8Array) {
      ;[chainingKey, key] = derive(secret)
      nonce = 0
    },
    seal(plaintext: Uint8Array) {
      const ciphertext = seal(key, nonce++, plaintext, hash)
      mixHash(ciphertext)
      return ciphertext
    },
    open(ciphertext: Uint8Array) {
      const plaintext = open(key, nonce++, ciphertext, hash)
      mixHash(ciphertext)
      return plaintext
    },
    /** The first key is the one the client sends with. */
    split(): Channel {
      const [fromClient, toClient] = derive(Buffer.alloc(0))
      let received = 0
      let sent = 0
      return {
        seal: plaintext => seal(toClient, sent++, plaintext),
        open: ciphertext => open(fromClient, received++, ciphertext),
      }
    },
  }
}

const NOTHING = Buffer.alloc(0)

function seal(key: Uint8Array, counter: number, plaintext: Uint8Array, associated: Uint8Array = NOTHING): Buffer {
  const cipher = createCipheriv('aes-256-gcm', key, nonceOf(counter), { authTagLength: TAG_LENGTH }).setAAD(associated)
  return Buffer.concat([cipher.update(plaintext), cipher.final(), cipher.getAuthTag()])
}

function open(key: Uint8Array, counter: number, sealed: Uint8Array, associated: Uint8Array = NOTHING): Buffer {
  const decipher = createDecipheriv('aes-256-gcm', key, nonceOf(counter), { authTagLength: TAG_LENGTH })
  decipher.setAAD(associated).setAuthTag(sealed.subarray(-TAG_LENGTH))
  return Buffer.concat([decipher.update(sealed.subarray(0, -TAG_LENGTH)), decipher.final()])
}

function nonceOf(counter: number): Buffer {
  const nonce = Buffer.alloc(12)
  nonce.writeUInt32BE(counter, 8)
  return nonce
}

export const generateAgreementKeys = (): AgreementKeys => generateKeyPairSync('x25519')

export const publicBytes = ({ publicKey }: AgreementKeys): Buffer =>
  Buffer.from(publicKey.export({ format: 'jwk' }).x ?? '', 'base64url')

export function agree({ privateKey }: AgreementKeys, peer: Uint8Array): Buffer {
  const x = Buffer.from(peer).toString('base64url')
  const publicKey = createPublicKey({ key: { kty: 'OKP', crv: 'X25519', x }, format: 'jwk' })
  return diffieHellman({ privateKey, publicKey })
}
