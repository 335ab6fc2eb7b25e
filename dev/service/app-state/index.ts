import type { BinaryNode } from '../../../lib/WABinary'
import { proto } from '../../../ZIZidur'
import { createSyncKey, type SyncKey } from './ciphers'
import { type Change, Collection } from './collection'

const NAMES = ['critical_block', 'critical_unblock_low', 'regular_high', 'regular_low', 'regular'] as const
export type Name = (typeof NAMES)[number]

/** Sends to an account's linked devices: a peer message from the phone, or a notification from the service. */
interface AppStateNetwork {
  sendPeerMessage(protocolMessage: proto.Message.ProtocolMessage): Promise<unknown>
  notify(attrs: BinaryNode['attrs'], content: BinaryNode[]): void
}

export type AppState = ReturnType<typeof createAppState>

/** An account's chat settings, contacts and labels: the collections on the service, and the keys on the phone. */
export function createAppState({ sendPeerMessage, notify }: AppStateNetwork) {
  /** Oldest first. */
  const keys: SyncKey[] = []
  const newKey = () => {
    keys.push(createSyncKey())
    return keys.at(-1)!
  }
  const newestKey = () => keys.at(-1) ?? newKey()

  function keyById(id: Uint8Array | null | undefined): SyncKey {
    const key = keys.find(key => id && key.id.equals(id))
    if (!key) throw new Error('a record under a key that the phone never made')
    return key
  }
  const collections = Object.fromEntries(NAMES.map(name => [name, new Collection(name, keyById)]))

  return {
    collections: collections as Record<Name, Collection>,
    /** The phone uses a new key from now on, which its linked devices lack until `shareKeys`. */
    rotateKey: (): void => void newKey(),
    /** The phone sends all its keys to its linked devices. */
    async shareKeys(): Promise<void> {
      newestKey()
      const shared = keys.map(({ id, data }) => ({ keyId: { keyId: id }, keyData: { keyData: data } }))
      const type = proto.Message.ProtocolMessage.Type.APP_STATE_SYNC_KEY_SHARE
      await sendPeerMessage({ type, appStateSyncKeyShare: { keys: shared } })
    },
    /** The phone writes one patch. Linked devices are notified, unless it is done `quietly`. */
    change(name: Name, changes: Change[], { asBlob = false, quietly = false } = {}): void {
      const collection = collections[name]!
      collection.write(changes, newestKey(), asBlob)
      if (!quietly)
        notify({ type: 'server_sync' }, [{ tag: 'collection', attrs: { name, version: `${collection.version}` } }])
    },
  }
}
