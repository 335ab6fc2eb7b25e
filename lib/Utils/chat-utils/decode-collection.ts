/*
 * Turns the snapshot or patches of one collection into a new state and a map of decrypted
 * mutations. Both paths decrypt through `decodeSyncdMutations`, which hands mutations to a
 * `collectInto` callback and returns the new hash and index map; the result is then compared with
 * the snapshot MAC that came with the data. A snapshot starts from an empty state, patches from
 * the caller's, and each patch builds on the one before, so they must be given in version order. A
 * missing key rejects the call, while a wrong snapshot MAC only clears `complete`.
 */
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import type { proto } from '../../../ZIZidur'
import type { LTHashState } from '../../Types/auth'
import type { CollectionName } from '../../Types/chat'
import type { MediaRequestOptions } from '../../Types/http'
import type { Logger } from '../../Types/logger'
import { StatusError } from '../../Types/status-error'
import { toNumber } from '../common/numbers'
import { requireAppStateLabels } from '../keys/app-state-primitives'
import { downloadExternalPatch } from './blobs'
import {
  type AppStateMutation,
  type DecodedMutations,
  decodeSyncdMutations,
  indexTextOf,
  type MutationMap,
} from './decode-mutations'
import { isMissingKeyError, required } from './errors'
import { type HashedRecords, newLTHashState } from './hash-state'
import { type KeyLookup, keyIdOf, keysToDecode } from './key-lookup'
import { generatePatchMac, generateSnapshotMac, splitValue } from './macs'

export interface DecodedCollection {
  state: LTHashState
  /** The mutations of the versions above `minimumVersionNumber`. */
  mutationMap: MutationMap
  /** False when a record or patch was skipped, or the hash is known to differ from the other devices'. */
  complete: boolean
}

/** A snapshot replaces the whole state of a collection. */
export async function decodeSyncdSnapshot(
  name: CollectionName,
  snapshot: proto.SyncdSnapshot,
  getKey: KeyLookup,
  minimumVersionNumber?: number,
  validateMacs = true,
  logger?: Logger,
): Promise<DecodedCollection> {
  const version = versionOf(snapshot)
  const mutationMap: MutationMap = new Map()
  const { complete, ...records } = await decodeSyncdMutations(
    snapshot.records ?? [],
    newLTHashState(),
    getKey,
    collectInto(mutationMap, version, minimumVersionNumber),
    validateMacs,
  )
  const state = { version, ...records }
  // With validation on, a wrong MAC is reported through `complete`, but an absent MAC or a missing
  // key rejects.
  if (validateMacs && !(await matchesSnapshotMac(name, state, keyIdOf(snapshot), snapshot.mac, getKey))) {
    logger?.warn({ name, version }, 'LTHash verification failed on snapshot, continuing with partial state')
    return { state, mutationMap, complete: false }
  }
  return { state, mutationMap, complete }
}

/** Applies patches in order. The state has the version of the last one reached, even if that one was skipped. */
export async function decodePatches(
  name: CollectionName,
  patches: proto.SyncdPatch[],
  initial: LTHashState,
  getKey: KeyLookup,
  options: MediaRequestOptions,
  minimumVersionNumber?: number,
  logger?: Logger,
  validateMacs = true,
): Promise<DecodedCollection> {
  requireAppStateLabels()
  // The index map is copied and the other fields are reassigned, not changed in place, so the
  // caller's `initial` stays intact even if this call rejects halfway.
  const state = { ...initial, indexValueMap: { ...initial.indexValueMap } }
  const mutationMap: MutationMap = new Map()
  let complete = true

  for (const [position, patch] of patches.entries()) {
    if (position) await yieldToEventLoop()
    const version = versionOf(patch)
    if (patch.externalMutations) {
      logger?.trace({ name, version }, 'downloading external patch')
      const { mutations } = await downloadExternalPatch(patch.externalMutations, options)
      logger?.debug({ name, version, mutations: mutations?.length }, 'downloaded external patch')
      // Inline mutations go first: the patch MAC covers the value MACs in list order, and a later
      // mutation of an index replaces an earlier one. `decodeSyncdPatch` doesn't look at
      // `externalMutations`, so the merge has to precede it.
      patch.mutations = [...(patch.mutations ?? []), ...(mutations ?? [])]
    }

    // Set before decoding, so that a skipped patch still counts as reached: if 7 fails after 6,
    // the state says 7 with the hash of 6.
    state.version = version
    try {
      const onMutation = collectInto(mutationMap, version, minimumVersionNumber)
      const decoded = await decodeSyncdPatch(patch, name, state, getKey, onMutation, validateMacs)
      // Taken over only once the whole patch has decoded; if it throws halfway, the previous hash
      // and map remain.
      state.hash = decoded.hash
      state.indexValueMap = decoded.indexValueMap
      complete &&= decoded.complete
    } catch (error) {
      // A missing key may still arrive, so the error goes to the caller, who can retry, instead of
      // the patch being skipped.
      if (isMissingKeyError(error)) throw error
      logger?.warn({ name, version, error: (error as Error).message }, 'failed to decode patch, skipping')
      complete = false
      continue
    }

    // Needs the hash and version set above, since the MAC covers both. It stands outside the
    // `try`, so a key missing here rejects the call.
    if (validateMacs && !(await matchesSnapshotMac(name, state, keyIdOf(patch), patch.snapshotMac, getKey))) {
      logger?.warn({ name, version }, 'LTHash verification failed, skipping remaining patches')
      return { state, mutationMap, complete: false }
    }
    // Frees the mutations, so that a long run of patches is not held in memory as a whole
    patch.mutations = []
  }
  return { state, mutationMap, complete }
}

/**
 * Checks the patch MAC before decrypting, so with `validateMacs` on, a mismatch throws before
 * `onMutation` has been called. `state` is not changed; the new hash and map are in the result.
 */
export async function decodeSyncdPatch(
  patch: proto.SyncdPatch,
  name: CollectionName,
  state: HashedRecords,
  getKey: KeyLookup,
  onMutation: (mutation: AppStateMutation) => void,
  validateMacs: boolean,
): Promise<DecodedMutations> {
  requireAppStateLabels()
  const mutations = patch.mutations ?? []
  if (validateMacs) {
    const { patchMacKey } = await keysToDecode('patch', keyIdOf(patch), getKey, { patch })
    const snapshotMac = required(patch.snapshotMac, 'snapshot MAC')
    const valueMacs = mutations.map(({ record }) => splitValue(record).valueMac)
    const patchMac = generatePatchMac(snapshotMac, valueMacs, versionOf(patch), name, patchMacKey)
    if (!patchMac.equals(required(patch.patchMac, 'patch MAC'))) throw new StatusError('Invalid patch mac')
  }
  return decodeSyncdMutations(mutations, state, getKey, onMutation, validateMacs)
}

const versionOf = ({ version }: proto.SyncdPatch | proto.SyncdSnapshot): number =>
  toNumber(required(version?.version, 'version'))

/** Collects mutations into the map. Those up to the minimum version have been emitted before. */
const collectInto =
  (mutationMap: MutationMap, version: number, minimum: number | undefined) => (mutation: AppStateMutation) => {
    // With a minimum of 5, version 5 is left out and 6 goes in. The hash still covers both, as
    // mixing happens outside this callback.
    if (minimum === undefined || version > minimum) mutationMap.set(indexTextOf(mutation.syncAction), mutation)
  }

async function matchesSnapshotMac(
  name: CollectionName,
  { hash, version }: LTHashState,
  keyId: Uint8Array,
  mac: Uint8Array | null | undefined,
  getKey: KeyLookup,
): Promise<boolean> {
  const { snapshotMacKey } = await keysToDecode('mutation', keyId, getKey)
  return generateSnapshotMac(hash, version, name, snapshotMacKey).equals(required(mac, 'snapshot MAC'))
}
