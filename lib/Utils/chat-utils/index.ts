/** App-state sync: the encrypted collections in which an account's devices keep chat settings, contacts and labels. */
export { downloadExternalBlob, downloadExternalPatch } from './blobs'
export { chatModificationToAppPatch } from './chat-modifications'
export { type DecodedCollection, decodePatches, decodeSyncdPatch, decodeSyncdSnapshot } from './decode-collection'
export {
  type AppStateMutation,
  type DecodedMutations,
  decodeSyncdMutations,
  type MutationMap,
} from './decode-mutations'
export { encodeSyncdPatch } from './encode-patch'
export { isAppStateSyncIrrecoverable, isMissingKeyError, MAX_SYNC_ATTEMPTS } from './errors'
export { ensureLTHashStateVersion, makeLtHashGenerator, newLTHashState } from './hash-state'
export type { KeyLookup } from './key-lookup'
export { type InitialSyncOptions, processSyncAction } from './sync-actions'
export { type CollectionSyncData, extractSyncdPatches } from './sync-reply'
