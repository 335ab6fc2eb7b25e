import { ALL_WA_PATCH_NAMES, type CollectionName } from '../../Types/chat'

/** A collection name becomes the id of a key-store row, so names from the wire are validated. */
export const isCollectionName = (name: unknown): name is CollectionName =>
  ALL_WA_PATCH_NAMES.some(known => known === name)
