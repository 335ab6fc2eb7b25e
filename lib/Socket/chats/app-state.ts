import type { CollectionName } from '../../Types/chat'
import type { ChatsState } from './state'

/** App-state sync is not built yet: the collections stay as they are. */
export async function resyncAppState(
  _chats: ChatsState,
  _collections: readonly CollectionName[],
  _isInitialSync: boolean,
): Promise<void> {}
