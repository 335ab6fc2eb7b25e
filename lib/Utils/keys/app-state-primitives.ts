import { settings } from '../../Defaults/settings'
import { StatusError } from '../../Types/status-error'
import { hkdf } from '../common/crypto'

/** What one app-state sync key expands to. */
export interface MutationKeys {
  indexKey: Buffer
  valueEncryptionKey: Buffer
  valueMacKey: Buffer
  snapshotMacKey: Buffer
  patchMacKey: Buffer
}

const KEY_LENGTH = 32
export const LT_HASH_LENGTH = 128

export const hasAppStateLabels = (): boolean => Boolean(settings.appStateKeysLabel && settings.appStateHashLabel)

/** The HKDF labels that all devices of the account share. No defaults: a patch under wrong keys would corrupt state. */
export function requireAppStateLabels(): { keysLabel: string; hashLabel: string } {
  const { appStateKeysLabel: keysLabel, appStateHashLabel: hashLabel } = settings
  if (keysLabel && hashLabel) return { keysLabel, hashLabel }
  const unset = [!keysLabel && 'ZODADEZ_APP_STATE_KEYS_LABEL', !hashLabel && 'ZODADEZ_APP_STATE_HASH_LABEL']
  throw new StatusError(`App-state sync is not configured: set ${unset.filter(Boolean).join(' and ')}`)
}

export function mutationKeys(keyData: Uint8Array): MutationKeys {
  const expanded = hkdf(keyData, 5 * KEY_LENGTH, { info: requireAppStateLabels().keysLabel })
  const piece = (number: number) => expanded.subarray(number * KEY_LENGTH, (number + 1) * KEY_LENGTH)
  return {
    indexKey: piece(0),
    valueEncryptionKey: piece(1),
    valueMacKey: piece(2),
    snapshotMacKey: piece(3),
    patchMacKey: piece(4),
  }
}

/**
 * The LT hash is homomorphic: each value MAC is expanded to the hash's length, then added or subtracted in 64
 * little-endian lanes of 16 bits that wrap around. The order does not matter.
 */
export function subtractThenAdd(hash: Uint8Array, subtract: Uint8Array[], add: Uint8Array[]): Buffer {
  const info = requireAppStateLabels().hashLabel
  if (hash.length !== LT_HASH_LENGTH) throw new TypeError(`An LT hash has ${LT_HASH_LENGTH} bytes`)
  const sum = Buffer.from(hash)
  const apply = (valueMac: Uint8Array, sign: 1 | -1) => {
    const term = hkdf(valueMac, LT_HASH_LENGTH, { info })
    for (let lane = 0; lane < LT_HASH_LENGTH; lane += 2) {
      sum.writeUInt16LE((sum.readUInt16LE(lane) + sign * term.readUInt16LE(lane)) & 0xffff, lane)
    }
  }
  for (const valueMac of subtract) apply(valueMac, -1)
  for (const valueMac of add) apply(valueMac, 1)
  return sum
}
