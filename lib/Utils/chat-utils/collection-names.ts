import { ALL_WA_PATCH_NAMES, type CollectionName } from '../../Types/chat'

/** A collection's name becomes the id of a key-store row, so none from outside is taken unchecked. */
export const isCollectionName = (name: unknown): name is CollectionName =>
  ALL_WA_PATCH_NAMES.some(known => known === name)
