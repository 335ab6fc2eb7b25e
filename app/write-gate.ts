import type { SignalKeyStore } from '../lib'
import type { Engine } from './engine'

type FolderState = Awaited<ReturnType<Engine['useMultiFileAuthState']>>

/**
 * Lets an account's sessions write to its folder until the account is wiped. Later writes of an ended session (a key, a
 * last `saveCreds`) are dropped, so that they don't end up among the next account's files.
 */
export const makeWriteGate = () => {
  let account = Symbol('account')
  const underWay = new Set<Promise<unknown>>()

  /** Waits for the writes in flight. */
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

    /** Drops all further writes of the sessions guarded so far, and waits for those in flight. */
    async close(): Promise<void> {
      account = Symbol('account')
      await settled()
    },
  }
}
