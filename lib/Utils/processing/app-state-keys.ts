import type { proto } from '../../../ZIZidur'
import { toBase64 } from '../common/base64'
import { withAppState } from '../keys/app-state-transaction'
import type { Processing } from './context'

/** The phone shares the keys of the app-state collections. The last one is the newest. */
export async function storeSharedKeys(
  { appStateSyncKeyShare }: proto.Message.ProtocolMessage,
  { message, context }: Processing,
): Promise<void> {
  const { keyStore, logger, ev } = context
  // A key without data would overwrite a good one
  const shared = (appStateSyncKeyShare?.keys ?? []).flatMap(({ keyId, keyData }) =>
    keyId?.keyId?.length && keyData?.keyData?.length ? [{ id: toBase64(keyId.keyId), keyData }] : [],
  )
  const newest = shared.at(-1)
  if (!newest) return logger.info({ msgId: message.key.id }, 'recv app state sync with 0 keys')

  const newKeys = shared.map(({ id }) => id)
  logger.info({ newAppStateSyncKeyId: newest.id, newKeys }, 'injecting new app state sync keys')
  const rows = Object.fromEntries(shared.map(({ id, keyData }) => [id, keyData]))
  // Waits for a running resync: it may yet park a collection, which the update below must find
  await withAppState(keyStore, () => keyStore.set({ 'app-state-sync-key': rows }))
  ev.emit('creds.update', { myAppStateKeyId: newest.id })
}
