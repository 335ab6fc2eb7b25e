import type { EventEmitter } from '../../Types/events'
import { type MutationMap, processSyncAction } from '../../Utils/chat-utils'
import { emit, reportErrors } from '../emit'
import type { ChatsState } from './state'

/**
 * Emits the events for mutations. It starts its own buffering, since any stanza may have flushed the buffer meanwhile,
 * and runs outside the caller's transaction, which a listener that sends would otherwise join.
 */
export function emitMutations(chats: ChatsState, mutations: MutationMap, isInitialSync: boolean): Promise<void> {
  const { core } = chats
  const emitAll = core.ev.createBufferedFunction(async () => emitEach(chats, mutations, isInitialSync))
  return core.authState.keys.outsideTransaction(emitAll)
}

function emitEach({ core, config, initialSync }: ChatsState, mutations: MutationMap, isInitialSync: boolean): void {
  const { deliveredChats } = initialSync
  const ev: Pick<EventEmitter, 'emit'> = {
    emit(event, payload) {
      emit(core, event, payload)
      return true
    },
  }
  for (const mutation of mutations.values()) {
    // Re-read each time: a mutation may replace either
    const { me, accountSettings } = core.authState.creds
    const options = isInitialSync ? { accountSettings, deliveredChats } : undefined
    reportErrors(core, 'processing sync action', () =>
      processSyncAction(mutation, ev, me, options, config.logger, accountSettings),
    )
  }
}
