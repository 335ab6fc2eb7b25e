import type { WAPatchName } from '../../Types/chat'
import type { ChatsState } from './state'

/** App-state sync is not built yet: the collections stay as they are. */
export async function resyncAppState(
  _chats: ChatsState,
  _collections: readonly WAPatchName[],
  _isInitialSync: boolean,
): Promise<void> {}
