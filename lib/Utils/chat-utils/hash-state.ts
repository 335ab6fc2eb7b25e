import { proto } from '../../../ZIZidur'
import type { LTHashState } from '../../Types/auth'
import { toBase64 } from '../common/base64'
import { LT_HASH_LENGTH } from '../keys/app-state-primitives'
import { LT_HASH_ANTI_TAMPERING } from '../lt-hash'
import type { Operation } from './macs'

/** What is stored of a collection's records: their LT hash, and a map from index MAC to value MAC. */
export type HashedRecords = Pick<LTHashState, 'hash' | 'indexValueMap'>

export const newLTHashState = (): LTHashState => ({ version: 0, hash: Buffer.alloc(LT_HASH_LENGTH), indexValueMap: {} })

/** Resets an invalid stored version to 0, in place, so that the next resync requests a snapshot. */
export function ensureLTHashStateVersion(state: LTHashState): LTHashState {
  if (typeof state.version !== 'number' || Number.isNaN(state.version)) state.version = 0
  return state
}

/** Updates the LT hash and the index map incrementally. Does not mutate `start`. */
export function makeLtHashGenerator(start: HashedRecords) {
  const indexValueMap = { ...start.indexValueMap }
  const added: Uint8Array[] = []
  const subtracted: Uint8Array[] = []
  let { hash } = start

  return {
    mix({
      indexMac,
      valueMac,
      operation,
    }: {
      indexMac: Uint8Array
      valueMac: Uint8Array
      operation?: Operation
    }): void {
      const id = toBase64(indexMac)
      if (Object.hasOwn(indexValueMap, id)) subtracted.push(indexValueMap[id]!.valueMac)
      if (operation === proto.SyncdMutation.SyncdOperation.REMOVE) {
        delete indexValueMap[id]
      } else {
        added.push(valueMac)
        indexValueMap[id] = { valueMac }
      }
    },

    /** Folds what was mixed since the last call into the hash, so that a long list can be processed in slices. */
    finish(): HashedRecords {
      hash = LT_HASH_ANTI_TAMPERING.subtractThenAdd(hash, subtracted.splice(0), added.splice(0))
      return { hash, indexValueMap }
    },
  }
}
