import { proto } from '../../../ZIZidur'
import type { AppPatch } from '../../Types/chat'
import { StatusError } from '../../Types/status-error'
import { decodePatches, encodeSyncdPatch, newLTHashState } from '../../Utils/chat-utils'
import { isCollectionName } from '../../Utils/chat-utils/collection-names'
import { requireAppStateLabels } from '../../Utils/keys/app-state-primitives'
import { withAppState } from '../../Utils/keys/app-state-transaction'
import { assertNodeErrorFree, getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { queryAnswered } from '../query-answered'
import { keyLookupIn, storedState, storeState } from './app-state-rows'
import { emitMutations } from './emit-mutations'
import { APP_STATE_XMLNS, syncCollections } from './resync'
import type { ChatsState } from './state'

/** Sends one app-state patch. The local state is updated only once the server has accepted it. */
export async function appPatch(chats: ChatsState, change: AppPatch): Promise<void> {
  const { core, config } = chats
  const { creds, keys } = core.authState
  const { type: name } = change
  if (!creds.myAppStateKeyId) throw new StatusError('App state key not present!', { statusCode: 400 })
  requireAppStateLabels()
  if (!isCollectionName(name)) throw new StatusError(`Unknown app-state collection: ${name}`, { statusCode: 400 })

  await chats.appStatePatchMutex.mutex(async () => {
    // Committed first: if the server refuses the patch, the next resync must not emit these mutations again
    const { mutations, failures } = await withAppState(keys, () => syncCollections(chats, [name]))
    await emitMutations(chats, mutations, false)
    // A patch on a stale state would carry an LT-hash that no other device can reproduce
    if (failures.has(name)) throw failures.get(name)

    const { patch, initial } = await withAppState(keys, () => send(chats, change))
    if (!config.emitOwnEvents) return
    // Decoded like a remote patch, so that it emits the same events as that change made on another device
    const own = await decodePatches(name, [patch], initial, keyLookupIn(keys), config.options, undefined, config.logger)
    await emitMutations(chats, own.mutationMap, false)
  })
}

/** Returns the patch as the other devices receive it, and the state on which it was built. */
async function send(chats: ChatsState, change: AppPatch) {
  const { core, config } = chats
  const { creds, keys } = core.authState
  const { type: name } = change
  config.logger.debug({ patch: { type: name, kind: change.index[0] } }, 'applying app patch')

  const initial = (await storedState(keys, name)) ?? newLTHashState()
  const { patch, state } = await encodeSyncdPatch(change, creds.myAppStateKeyId ?? '', initial, keyLookupIn(keys))
  const collection: BinaryNode = {
    tag: 'collection',
    attrs: { name, version: `${initial.version}`, return_snapshot: 'false' },
    content: [{ tag: 'patch', attrs: {}, content: proto.SyncdPatch.encode(patch).finish() }],
  }
  const reply = await queryAnswered(core, {
    tag: 'iq',
    attrs: { to: USER_SERVER_JID, type: 'set', xmlns: APP_STATE_XMLNS },
    content: [{ tag: 'sync', attrs: {}, content: [collection] }],
  })
  for (const node of getBinaryNodeChildren(getBinaryNodeChild(reply, 'sync'), 'collection')) assertNodeErrorFree(node)
  await storeState(keys, name, state)
  return { patch: { ...patch, version: { version: state.version } }, initial }
}
