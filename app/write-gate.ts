import type { SignalKeyStore } from '../lib'
import type { Engine } from './engine'

type FolderState = Awaited<ReturnType<Engine['useMultiFileAuthState']>>

/**
 * Lets the sessions of an account write to its folder until the account is wiped. What an ended session still has to
 * say after that (a late key, a last save) concerns nobody any more and must not turn up beside the next account.
 */
export const makeWriteGate = () => {
  let account = Symbol('account')
  const underWay = new Set<Promise<unknown>>()

  /** Waits for the writes that the sessions have begun. */
  const settled = async () => void (await Promise.allSettled(underWay))

  return {
    settled,

    guard({ state, saveCreds }: FolderState): FolderState {
      const own = account
      const write = async (work: () => Promise<void>) => {
        if (own !== account) return
        const writing = work()
        underWay.add(writing)
        try {
          await writing
        } finally {
          underWay.delete(writing)
        }
      }
      const keys: SignalKeyStore = { ...state.keys, set: data => write(() => state.keys.set(data)) }
      return { state: { creds: state.creds, keys }, saveCreds: () => write(saveCreds) }
    },

    /** Shuts out all sessions so far. */
    async close(): Promise<void> {
      account = Symbol('account')
      await settled()
    },
  }
}
