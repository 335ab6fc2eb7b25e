import type { proto } from '../../../ZIZidur'
import type { SignalKeyStore } from '../../Types/auth'
import type { MessageContent } from '../../Types/message'
import { toBase64 } from '../common/base64'
import { withAppState } from '../keys/app-state-transaction'
import type { Processing } from './context'

/** A key without data would overwrite a good one. */
const keysIn = ({ appStateSyncKeyShare }: proto.Message.ProtocolMessage) =>
  (appStateSyncKeyShare?.keys ?? []).flatMap(({ keyId, keyData }) =>
    keyId?.keyId?.length && keyData?.keyData?.length ? [{ id: toBase64(keyId.keyId), keyData }] : [],
  )

/** Writes the keys that are not stored yet. */
async function storeKeys(keyStore: SignalKeyStore, shared: ReturnType<typeof keysIn>): Promise<void> {
  const ids = shared.map(({ id }) => id)
  const stored = await keyStore.get('app-state-sync-key', ids)
  const missing = shared.filter(({ id, keyData }) => !Buffer.from(stored[id]?.keyData ?? []).equals(keyData.keyData!))
  if (!missing.length) return
  await keyStore.set({ 'app-state-sync-key': Object.fromEntries(missing.map(({ id, keyData }) => [id, keyData])) })
}

/** The phone shares its keys only once: they are stored while the message can still be decrypted again. */
export async function storeKeysAhead({ protocolMessage }: MessageContent, keyStore: SignalKeyStore): Promise<void> {
  if (protocolMessage) await storeKeys(keyStore, keysIn(protocolMessage))
}

/** The phone shares the keys of the app-state collections. The last one is the newest. */
export async function storeSharedKeys(
  protocolMessage: proto.Message.ProtocolMessage,
  { message, context }: Processing,
): Promise<void> {
  const { keyStore, logger, ev } = context
  const shared = keysIn(protocolMessage)
  const newest = shared.at(-1)
  if (!newest) return logger.info({ msgId: message.key.id }, 'recv app state sync with 0 keys')

  const newKeys = shared.map(({ id }) => id)
  logger.info({ newAppStateSyncKeyId: newest.id, newKeys }, 'injecting new app state sync keys')
  // Waits for a running resync: it may yet park a collection, which the update below must find
  await withAppState(keyStore, () => storeKeys(keyStore, shared))
  ev.emit('creds.update', { myAppStateKeyId: newest.id })
}
