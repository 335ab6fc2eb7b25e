import type { proto } from '../../../ZIZidur'
import type { LTHashState } from '../../Types/auth'
import type { CollectionName } from '../../Types/chat'
import type { MediaRequestOptions } from '../../Types/http'
import { StatusError, statusCodeOf } from '../../Types/status-error'
import {
  type CollectionSyncData,
  type DecodedCollection,
  decodePatches,
  decodeSyncdSnapshot,
  extractSyncdPatches,
  isAppStateSyncIrrecoverable,
  isMissingKeyError,
  type KeyLookup,
  MAX_SYNC_ATTEMPTS,
  type MutationMap,
  newLTHashState,
} from '../../Utils/chat-utils'
import { isCollectionName } from '../../Utils/chat-utils/collection-names'
import { collectionsIn } from '../../Utils/chat-utils/sync-reply'
import { hasAppStateLabels } from '../../Utils/keys/app-state-primitives'
import { withAppState } from '../../Utils/keys/app-state-transaction'
import { abortOnEnd } from '../../Utils/media/http-download'
import { assertNodeErrorFree } from '../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { queryAnswered } from '../query-answered'
import { keyLookupIn, storedState, storeState } from './app-state-rows'
import { emitMutations } from './emit-mutations'
import type { ChatsState } from './state'

export const APP_STATE_XMLNS = 'w:sync:app:state'

/** What one resync shares between its collections and passes. */
interface Resync {
  chats: ChatsState
  getKey: KeyLookup
  options: MediaRequestOptions
  mutations: MutationMap
  /** The collections that were parked or abandoned, each with its last error. */
  failures: Map<CollectionName, unknown>
}

/** A collection that is still to be synced. */
interface OpenCollection {
  name: CollectionName
  state: LTHashState
  /** The highest state reached, up to which mutations are emitted already. A forced snapshot can be older. */
  furthest?: LTHashState
  /** Failed passes. */
  attempts: number
  forceSnapshot: boolean
}

/** Syncs collections to the server's version and emits the mutations. A no-op unless the HKDF labels are configured. */
export async function resyncAppState(
  chats: ChatsState,
  collections: readonly CollectionName[],
  isInitialSync: boolean,
): Promise<void> {
  if (!hasAppStateLabels()) return
  const { mutations } = await withAppState(chats.core.authState.keys, () => syncCollections(chats, collections))
  await emitMutations(chats, mutations, isInitialSync)
}

/** Requests all open collections in one IQ per pass. Runs in the app-state transaction and emits nothing. */
export async function syncCollections(
  chats: ChatsState,
  names: readonly CollectionName[],
): Promise<Pick<Resync, 'mutations' | 'failures'>> {
  const { core, config } = chats
  const resync: Resync = {
    chats,
    getKey: memoized(keyLookupIn(core.authState.keys)),
    options: abortOnEnd(config.options, core.ended),
    mutations: new Map(),
    failures: new Map(),
  }
  const open = new Set<OpenCollection>(
    [...new Set(names)]
      .filter(isCollectionName)
      .map(name => ({ name, state: newLTHashState(), attempts: 0, forceSnapshot: false })),
  )
  while (open.size) await makePass(resync, open)
  // Don't commit once the socket has ended: the account may be wiped, and the mutations would never be emitted
  core.ended.throwIfAborted()
  return resync
}

async function makePass(resync: Resync, open: Set<OpenCollection>): Promise<void> {
  const asked: BinaryNode[] = []
  for (const collection of open) asked.push(await requestNode(resync.chats, collection))
  const reply = await queryAnswered(resync.chats.core, {
    tag: 'iq',
    attrs: { to: USER_SERVER_JID, xmlns: APP_STATE_XMLNS, type: 'set' },
    content: [{ tag: 'sync', attrs: {}, content: asked }],
  })
  const received = await extractSyncdPatches(reply, resync.options)
  const nodes = collectionsIn(reply)

  for (const collection of open) {
    try {
      const data = received.get(collection.name)
      if (!data) throw new StatusError('The reply lacks the collection')
      assertNodeErrorFree(nodes.get(collection.name))
      await applyReply(resync, collection, data)
      if (!data.hasMorePatches) open.delete(collection)
    } catch (error) {
      if (planRetry(resync.chats, collection, error)) continue
      const { name, state, furthest } = collection
      const { keys } = resync.chats.core.authState
      if (furthest && furthest.version > state.version) await storeState(keys, name, furthest)
      resync.failures.set(name, error)
      open.delete(collection)
    }
  }
}

/** Loads the collection's stored state, and builds the node that requests what is newer. */
async function requestNode({ core, config }: ChatsState, collection: OpenCollection): Promise<BinaryNode> {
  const { name, forceSnapshot } = collection
  const stored = await storedState(core.authState.keys, name)
  collection.state = stored ?? newLTHashState()
  collection.furthest ??= stored

  const { version } = collection.state
  config.logger.info(`resyncing ${name} from v${version}${forceSnapshot ? ' (forcing snapshot)' : ''}`)
  return { tag: 'collection', attrs: { name, version: `${version}`, return_snapshot: `${forceSnapshot || !version}` } }
}

/** Applies one reply's data for a collection. A snapshot is kept even if the patches after it fail. */
async function applyReply(resync: Resync, collection: OpenCollection, data: CollectionSyncData): Promise<void> {
  const before = collection.state.version
  const startsOver = collection.forceSnapshot && !!data.snapshot
  collection.forceSnapshot = false
  if (data.snapshot) await applySnapshot(resync, collection, data.snapshot)
  if (data.patches.length) await applyPatches(resync, collection, data.patches)
  if (!data.hasMorePatches) return
  // Without progress the same request would loop forever. A forced snapshot counts, whatever its version
  const hasProgressed = startsOver || collection.state.version > before
  if (!hasProgressed) throw new StatusError('More patches were announced, but none came')
  resync.chats.config.logger.info(`${collection.name} has more patches...`)
}

async function applySnapshot(resync: Resync, collection: OpenCollection, snapshot: proto.SyncdSnapshot): Promise<void> {
  const { logger, appStateMacVerification: verify } = resync.chats.config
  const { name, furthest } = collection
  const decoded = await decodeSyncdSnapshot(name, snapshot, resync.getKey, furthest?.version, verify.snapshot, logger)
  // A partly readable snapshot is accepted, as there is no better fallback; a wholly unreadable one is not
  if (!decoded.complete && snapshot.records?.length && !Object.keys(decoded.state.indexValueMap).length) {
    throw new StatusError('No record of the snapshot could be read')
  }
  await applyDecoded(resync, collection, decoded)
  logger.info(`restored state of ${name} from snapshot to v${decoded.state.version} with mutations`)
}

async function applyPatches(resync: Resync, collection: OpenCollection, patches: proto.SyncdPatch[]): Promise<void> {
  const { chats, getKey, options } = resync
  const { logger, appStateMacVerification: verify } = chats.config
  const { name, state, furthest } = collection
  const decoded = await decodePatches(name, patches, state, getKey, options, furthest?.version, logger, verify.patch)
  // Past the new version the missing record would never be resent, and the LT-hash would stay wrong
  if (!decoded.complete) throw new StatusError('Not all of the patches could be read')
  await applyDecoded(resync, collection, decoded)
  logger.info(`synced ${name} to v${decoded.state.version}`)
}

async function applyDecoded({ chats, mutations }: Resync, collection: OpenCollection, decoded: DecodedCollection) {
  collection.state = decoded.state
  if (decoded.state.version > (collection.furthest?.version ?? -1)) collection.furthest = decoded.state
  await storeState(chats.core.authState.keys, collection.name, decoded.state)
  for (const [index, mutation] of decoded.mutationMap) mutations.set(index, mutation)
}

/** Counts a failed pass. Returns whether to retry, with a snapshot; if not, the collection is parked or abandoned. */
function planRetry({ config, blockedCollections }: ChatsState, collection: OpenCollection, error: unknown): boolean {
  const { logger } = config
  const { name } = collection
  const { version } = collection.state
  const attempt = ++collection.attempts
  const { name: errorType, stack } = error as Error
  const fields = { name, attempt, version, statusCode: statusCodeOf(error), errorType, error: stack }

  if (isMissingKeyError(error)) {
    const blocked = `${name} blocked on missing key from v${version}`
    if (attempt >= MAX_SYNC_ATTEMPTS) {
      logger.warn(fields, `${blocked}, parking after ${attempt} attempts`)
      blockedCollections.add(name)
      return false
    }
    logger.info(fields, `${blocked}, retrying with snapshot`)
  } else {
    const failed = `failed to sync ${name} from v${version}`
    if (isAppStateSyncIrrecoverable(error, attempt)) {
      logger.warn(fields, `${failed}, giving up`)
      return false
    }
    logger.info(fields, `${failed}, forcing snapshot retry`)
  }
  collection.forceSnapshot = true
  return true
}

/** Memoises key lookups, including misses and rejections. */
function memoized(getKey: KeyLookup): KeyLookup {
  const known = new Map<string, ReturnType<KeyLookup>>()
  return id => {
    const key = known.get(id) ?? getKey(id)
    known.set(id, key)
    return key
  }
}
