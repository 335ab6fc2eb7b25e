import { proto } from '../../../ZIZidur'
import type { CollectionName } from '../../Types/chat'
import type { MediaRequestOptions } from '../../Types/http'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { downloadExternalBlob } from './blobs'
import { isCollectionName } from './collection-names'

/** One collection's part of a sync reply. */
export interface CollectionSyncData {
  /** In order, each with its version. They follow the snapshot, if there is one. */
  patches: proto.SyncdPatch[]
  hasMorePatches: boolean
  snapshot?: proto.SyncdSnapshot
}

/** Each known collection once, so that a reply can cause no more than five downloads. */
export function collectionsIn(reply: BinaryNode | undefined): Map<CollectionName, BinaryNode> {
  const nodes = getBinaryNodeChildren(getBinaryNodeChild(reply, 'sync'), 'collection')
  return new Map(nodes.flatMap(node => (isCollectionName(node.attrs.name) ? [[node.attrs.name, node]] : [])))
}

/** Parses the reply to a sync IQ, and downloads its snapshots in parallel. */
export async function extractSyncdPatches(
  reply: BinaryNode | undefined,
  options?: MediaRequestOptions,
): Promise<Map<CollectionName, CollectionSyncData>> {
  const reading = [...collectionsIn(reply)].map(async ([name, node]) => {
    const snapshot = await downloadSnapshot(node, options)
    return [
      name,
      { patches: patchesIn(node), hasMorePatches: node.attrs.has_more_patches === 'true', snapshot },
    ] as const
  })
  return new Map(await Promise.all(reading))
}

async function downloadSnapshot(collection: BinaryNode, options?: MediaRequestOptions) {
  const content = getBinaryNodeChild(collection, 'snapshot')?.content
  if (!content) return undefined
  const reference = proto.ExternalBlobReference.decode(bytesOf(content))
  return proto.SyncdSnapshot.decode(await downloadExternalBlob(reference, options))
}

function patchesIn(collection: BinaryNode): proto.SyncdPatch[] {
  const nodes = getBinaryNodeChildren(getBinaryNodeChild(collection, 'patches') ?? collection, 'patch')
  const next = Number(collection.attrs.version) + 1
  return nodes.flatMap(({ content }) => {
    if (!content) return []
    const patch = proto.SyncdPatch.decode(bytesOf(content))
    if (Number.isInteger(next)) patch.version ??= { version: next }
    return [patch]
  })
}

/** Bytes that have been through JSON are an object with numeric keys. */
const bytesOf = (content: NonNullable<BinaryNode['content']>): Uint8Array =>
  content instanceof Uint8Array ? content : Uint8Array.from(Object.values(content), Number)
