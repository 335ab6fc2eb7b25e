/** The phone's side of app-state cryptography. It shares no code with the engine, so it is an independent check. */
import { createCipheriv, createDecipheriv, createHmac, hkdfSync, randomBytes } from 'node:crypto'

/** HKDF labels for the loopback service only. No real account uses them. */
export const KEYS_LABEL = 'loopback app-state keys'
export const HASH_LABEL = 'loopback app-state hash'

export type SyncKey = ReturnType<typeof createSyncKey>

/** A new app-state sync key, with the ciphers and MACs derived from it. */
export function createSyncKey() {
  const id = randomBytes(6)
  const data = randomBytes(32)
  const expanded = Buffer.from(hkdfSync('sha256', data, '', KEYS_LABEL, 160))
  const key = (number: number) => expanded.subarray(32 * number, 32 * number + 32)
  const mac = (hash: string, number: number, ...parts: (Uint8Array | string)[]) =>
    parts.reduce((hmac, part) => hmac.update(part), createHmac(hash, key(number))).digest()

  return {
    id,
    data,
    indexMac: (index: Uint8Array) => mac('sha256', 0, index),
    encrypt(plain: Uint8Array): Buffer {
      const iv = randomBytes(16)
      const cipher = createCipheriv('aes-256-cbc', key(1), iv)
      return Buffer.concat([iv, cipher.update(plain), cipher.final()])
    },
    decrypt(encrypted: Uint8Array): Buffer {
      const decipher = createDecipheriv('aes-256-cbc', key(1), encrypted.subarray(0, 16))
      return Buffer.concat([decipher.update(encrypted.subarray(16)), decipher.final()])
    },
    valueMac: (removes: boolean, encrypted: Uint8Array) =>
      mac('sha512', 2, Buffer.of(removes ? 2 : 1), id, encrypted, uint64(1 + id.length)).subarray(0, 32),
    snapshotMac: (hash: Uint8Array, version: number, name: string) => mac('sha256', 3, hash, uint64(version), name),
    patchMac: (snapshotMac: Uint8Array, valueMacs: Uint8Array[], version: number, name: string) =>
      mac('sha256', 4, snapshotMac, ...valueMacs, uint64(version), name),
  }
}

/** The LT hash of a set of records, computed from scratch. A client's incremental one must match it. */
export function hashOf(valueMacs: Uint8Array[]): Buffer {
  const lanes = new Uint16Array(64)
  for (const valueMac of valueMacs) {
    const term = new DataView(hkdfSync('sha256', valueMac, '', HASH_LABEL, 128))
    lanes.forEach((sum, lane) => {
      lanes[lane] = sum + term.getUint16(2 * lane, true)
    })
  }
  return Buffer.from([...lanes].flatMap(sum => [sum & 255, sum >> 8]))
}

const uint64 = (value: number) => Buffer.from(value.toString(16).padStart(16, '0'), 'hex')
