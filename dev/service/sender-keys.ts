import { createCipheriv, createDecipheriv, createHmac, hkdfSync, randomBytes, randomInt } from 'node:crypto'
import { PrivateKey, PublicKey } from '@signalapp/libsignal-client'
import { proto } from '../../ZIZidur'

/** Version 3 of the protocol, as the first byte of every message. */
const VERSION = Buffer.of(0x33)
const SIGNATURE_LENGTH = 64

/** One sender's chain in one group. */
interface Chain {
  id: number
  iteration: number
  key: Buffer
  /** Skipped message keys, by iteration. */
  skipped: Map<number, Buffer>
  verify: PublicKey
}

/**
 * Sender keys for a simulated device. Implemented here because the Signal library uses a newer wire format for them
 * than the service's clients do.
 */
export function createSenderKeys() {
  const known = new Map<string, Chain[]>()
  const own = new Map<string, Chain & { sign: PrivateKey }>()

  return {
    /** Processes a sender key distribution message. */
    learn(group: string, sender: string, distribution: Uint8Array): void {
      const { id, iteration, chainKey, signingKey } = proto.SenderKeyDistributionMessage.decode(
        distribution.subarray(1),
      )
      if (!chainKey || !signingKey) throw new Error('an incomplete sender key')
      const verify = PublicKey.deserialize(Buffer.from(signingKey))
      const chain = { id: id ?? 0, iteration: iteration ?? 0, key: Buffer.from(chainKey), skipped: new Map(), verify }
      known.set(`${group} ${sender}`, [chain, ...(known.get(`${group} ${sender}`) ?? [])])
    },

    open(group: string, sender: string, message: Uint8Array): Buffer {
      const signed = Buffer.from(message.subarray(0, -SIGNATURE_LENGTH))
      const { id, iteration, ciphertext } = proto.SenderKeyMessage.decode(signed.subarray(1))
      const chain = known.get(`${group} ${sender}`)?.find(candidate => candidate.id === id)
      if (!chain) throw new Error(`no sender key ${id} of ${sender}`)
      if (!chain.verify.verify(signed, Buffer.from(message.subarray(-SIGNATURE_LENGTH)))) {
        throw new Error('a group message with a wrong signature')
      }
      const { cipherKey, iv } = expand(takeMessageKey(chain, iteration ?? 0))
      const decipher = createDecipheriv('aes-256-cbc', cipherKey, iv)
      return Buffer.concat([decipher.update(ciphertext ?? Buffer.alloc(0)), decipher.final()])
    },

    /** Encrypts for a group, and returns the sender key distribution message that decrypts it too. */
    seal(group: string, plaintext: Uint8Array): { message: Buffer; distribution: Buffer } {
      const chain = own.get(group) ?? createChain()
      own.set(group, chain)
      const { id, iteration } = chain
      const signingKey = chain.verify.serialize()
      const distribution = { id, iteration, chainKey: chain.key, signingKey }

      const { cipherKey, iv } = expand(takeMessageKey(chain, iteration))
      const cipher = createCipheriv('aes-256-cbc', cipherKey, iv)
      const ciphertext = Buffer.concat([cipher.update(plaintext), cipher.final()])
      const signed = Buffer.concat([VERSION, proto.SenderKeyMessage.encode({ id, iteration, ciphertext }).finish()])
      return {
        message: Buffer.concat([signed, chain.sign.sign(signed)]),
        distribution: Buffer.concat([VERSION, proto.SenderKeyDistributionMessage.encode(distribution).finish()]),
      }
    },
  }
}

function createChain(): Chain & { sign: PrivateKey } {
  const sign = PrivateKey.generate()
  const verify = sign.getPublicKey()
  return { id: randomInt(2 ** 31 - 1), iteration: 0, key: randomBytes(32), skipped: new Map(), verify, sign }
}

const hmac = (key: Buffer, byte: number) => createHmac('sha256', key).update(Buffer.of(byte)).digest()

/** Ratchets the chain past `iteration` and returns that message key. Each key can be taken only once. */
function takeMessageKey(chain: Chain, iteration: number): Buffer {
  for (; chain.iteration <= iteration; chain.iteration++) {
    chain.skipped.set(chain.iteration, hmac(chain.key, 1))
    chain.key = hmac(chain.key, 2)
  }
  const key = chain.skipped.get(iteration)
  if (!key) throw new Error(`group message ${iteration} was read before`)
  chain.skipped.delete(iteration)
  return key
}

function expand(messageKey: Buffer): { iv: Buffer; cipherKey: Buffer } {
  const keys = Buffer.from(hkdfSync('sha256', messageKey, '', 'WhisperGroup', 48))
  return { iv: keys.subarray(0, 16), cipherKey: keys.subarray(16) }
}
