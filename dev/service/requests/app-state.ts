/*
 * Serves the app state collections of the logged-in account. One request can name several
 * collections, and each is answered on its own: a version conflict or a bad patch refuses that
 * collection alone, while an unknown name refuses the whole request. With a patch the request
 * writes to the collection, without one it reads from it. Snapshots, and mutations marked as
 * blobs, are published in `mediaFiles` and sent as references. A collection's `fault` replaces or
 * spoils its normal answer.
 */
import {
  type BinaryNode,
  getBinaryNodeChild,
  getBinaryNodeChildBuffer,
  getBinaryNodeChildren,
} from '../../../lib/WABinary'
import { proto } from '../../../ZIZidur'
import type { Collection } from '../app-state/collection'
import type { ServiceState } from '../state'
import { errorNode, type Handlers, loggedIn, Refusal } from './handler'

/** A client fetches collections, or adds a patch to one. */
export const appStateRequests: Handlers = {
  'w:sync:app:state/sync'(request, connection, state) {
    const { collections } = state.accounts.find(loggedIn(connection).owner.pn)!.appState
    const answers = getBinaryNodeChildren(getBinaryNodeChild(request, 'sync'), 'collection').flatMap(asked => {
      const collection = Object.values(collections).find(({ name }) => name === asked.attrs.name)
      if (collection) return collection.fault === 'omit' ? [] : [answer(asked, collection, state)]
      state.complaints.push(new Error(`there is no collection ${asked.attrs.name}`))
      throw new Refusal(400, 'bad-request')
    })
    return [{ tag: 'sync', attrs: {}, content: answers }]
  },
}

function answer(asked: BinaryNode, collection: Collection, state: ServiceState): BinaryNode {
  const patch = getBinaryNodeChildBuffer(asked, 'patch')
  const version = Number(asked.attrs.version)
  // The faults come before the patch is looked at, so a refused or stalled collection never
  // changes.
  if (collection.fault === 'refuse') return refused(collection, 500, 'internal-server-error')
  // The reply promises more patches but carries none and repeats the current version, so a client
  // that keeps asking makes no progress.
  if (collection.fault === 'stall') return element(collection, { has_more_patches: 'true' })
  if (!patch) return updates(collection, version, asked.attrs.return_snapshot === 'true', state)

  // Another device has pushed a patch first
  if (version !== collection.version) return refused(collection, 409, 'conflict')
  try {
    collection.accept(proto.SyncdPatch.decode(patch))
    // Built after `accept`, so the reply carries the version the collection has with the patch
    // applied.
    return element(collection)
  } catch (error) {
    state.complaints.push(error as Error)
    return refused(collection, 400, 'bad-request')
  }
}

/** The reply to a fetch: a snapshot if requested, then a page of patches. */
function updates(
  collection: Collection,
  known: number,
  wantsSnapshot: boolean,
  { mediaFiles }: ServiceState,
): BinaryNode {
  const publish = (blob: Uint8Array): proto.ExternalBlobReference => {
    const { mediaKey, directPath } = mediaFiles.publish(blob, 'App State')
    // The reference is still returned, so the client is pointed to a file that is no longer there.
    if (collection.fault === 'lose blobs') mediaFiles.files.delete(directPath)
    return { mediaKey, directPath }
  }
  // `from` is the version the patches continue after: that of the snapshot if there is one, 0 if a
  // snapshot was requested but does not exist, and otherwise the version the client already has.
  const { snapshot, version: from = 0 } = wantsSnapshot ? (collection.snapshot() ?? {}) : { version: known }
  const content: BinaryNode[] = []
  if (snapshot) {
    const reference = publish(proto.SyncdSnapshot.encode(snapshot).finish())
    content.push({ tag: 'snapshot', attrs: {}, content: proto.ExternalBlobReference.encode(reference).finish() })
  }

  const patches = collection.patchesAfter(from).map(({ patch, asBlob }): BinaryNode => {
    const { mutations, ...rest } = patch
    // For a blob, the mutations are left out of the patch and replaced by a reference to the
    // published file.
    const sent = asBlob
      ? { ...rest, externalMutations: publish(proto.SyncdMutations.encode({ mutations }).finish()) }
      : patch
    return { tag: 'patch', attrs: {}, content: proto.SyncdPatch.encode(sent).finish() }
  })
  if (patches.length) content.push({ tag: 'patches', attrs: {}, content: patches })
  // Each patch counts as one version. From version 0, a page of 2 patches in a collection at
  // version 5 gives 0 + 2 < 5, so the client is told to fetch again.
  return element(collection, { has_more_patches: `${from + patches.length < collection.version}` }, content)
}

const element = ({ name, version }: Collection, attrs?: BinaryNode['attrs'], content?: BinaryNode[]): BinaryNode => ({
  tag: 'collection',
  attrs: { name, version: `${version}`, ...attrs },
  content,
})

const refused = (collection: Collection, code: number, text: string) =>
  element(collection, { type: 'error' }, [errorNode({ code, text })])
