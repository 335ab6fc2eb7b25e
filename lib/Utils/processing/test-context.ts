/*
 * Builds a message processing context that lives in memory and records what the code under test
 * does to it. The returned `creds`, `emitted`, `rows` and `lidUpdates` are the very objects that
 * the default context writes to, so a test runs its code first and reads them afterwards. An
 * override replaces a whole entry of the context, and what goes to the replacement is no longer
 * recorded here.
 */
import { pino } from 'pino'
import type { SignalDataSet, SignalKeyStore } from '../../Types/auth'
import type { ZodadezEvent, ZodadezEventMap } from '../../Types/events'
import { makeTimedCache } from '../common/timed-cache'
import { initAuthCreds } from '../keys/auth-utils'
import { addTransactionCapability } from '../keys/key-store'
import type { MessageProcessingContext } from './context'

/** Stands in for the socket of a host, 100 and 1000@lid, who knows one guest: 200 and 2000@lid. */
export function scriptedContext(overrides: Partial<MessageProcessingContext> = {}) {
  const logger = pino({ level: 'silent' })
  // Both own ids carry device 7, while the lookups below use addresses without a device or with
  // device 0.
  const creds = { ...initAuthCreds(), me: { id: '100:7@s.whatsapp.net', lid: '1000:7@lid' } }
  /** The emitted events, in order. */
  const emitted: Partial<ZodadezEventMap>[] = []
  /** What was stored, by type and id. */
  const rows = new Map<string, unknown>()
  const store: SignalKeyStore = {
    // An id without a row still gets an entry, with the value undefined.
    get: async (type, ids) => Object.fromEntries(ids.map(id => [id, rows.get(`${type} ${id}`)])) as never,
    async set(data: SignalDataSet) {
      // Values are stored as they come, so a null stays visible in `rows` as a null and does not
      // remove the row.
      for (const [type, entries] of Object.entries(data)) {
        for (const [id, value] of Object.entries(entries)) rows.set(`${type} ${id}`, value)
      }
    },
  }
  /** Stored LID mappings and session migrations, in order. */
  const lidUpdates: unknown[] = []
  const signalRepository = {
    lidMapping: {
      storeLIDPNMappings: async (pairs: unknown[]) => void lidUpdates.push(...pairs),
      // Any number but the guest's is left out of the result.
      getLIDsForPNs: async (pns: string[]) =>
        pns.filter(pn => pn === '200@s.whatsapp.net').map(pn => ({ pn, lid: '2000@lid' })),
      knownLIDForPN: async () => null,
      // Only the host's own LID resolves; the guest's 2000@lid gives null, although the lookup
      // from number to LID knows it.
      getPNForLID: async (lid: string) => (lid === '1000@lid' ? '100:0@s.whatsapp.net' : null),
    },
    migrateSession: async (from: string, to: string) => void lidUpdates.push(`${from} to ${to}`),
  }
  const context: Required<MessageProcessingContext> = {
    shouldProcessHistoryMsg: true,
    placeholderResendCache: makeTimedCache({ seconds: 60 }),
    ev: {
      emit<E extends ZodadezEvent>(event: E, payload: ZodadezEventMap[E]) {
        // Merged into the same object, so code that reads `context.creds` after emitting sees the
        // new values.
        if (event === 'creds.update') Object.assign(creds, payload)
        emitted.push({ [event]: payload })
      },
    },
    creds,
    keyStore: addTransactionCapability(store, logger, { maxCommitRetries: 1 }),
    signalRepository: signalRepository as never,
    ended: new AbortController().signal,
    logger,
    options: {},
    getMessage: async () => undefined,
    ...overrides,
  }
  return { context, creds, emitted, rows, lidUpdates }
}
