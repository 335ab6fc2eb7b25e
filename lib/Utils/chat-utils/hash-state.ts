import { proto } from '../../../ZIZidur'
import type { LTHashState } from '../../Types/auth'
import { LT_HASH_LENGTH } from '../keys/app-state-primitives'
import { LT_HASH_ANTI_TAMPERING } from '../lt-hash'
import { toBase64 } from './key-lookup'
import type { Operation } from './macs'

/** The records of a collection, as far as they are kept: their LT hash, and each one's value MAC by its index MAC. */
export type HashedRecords = Pick<LTHashState, 'hash' | 'indexValueMap'>

export const newLTHashState = (): LTHashState => ({ version: 0, hash: Buffer.alloc(LT_HASH_LENGTH), indexValueMap: {} })

/** Repairs a stored state in place. From version 0 the next resync asks for a snapshot. */
export function ensureLTHashStateVersion(state: LTHashState): LTHashState {
  if (typeof state.version !== 'number' || Number.isNaN(state.version)) state.version = 0
  return state
}

/** Follows mutations from a state on, which it leaves as it is. */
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

    /** Sums up what was mixed since the last call, so that a long list can be taken in slices. */
    finish(): HashedRecords {
      hash = LT_HASH_ANTI_TAMPERING.subtractThenAdd(hash, subtracted.splice(0), added.splice(0))
      return { hash, indexValueMap }
    },
  }
}
