import { EventEmitter, setMaxListeners } from 'node:events'
import { pino } from 'pino'
import { vi } from 'vitest'
import type { Me, SignalDataSet, SignalKeyStore } from '../Types/auth'
import { initAuthCreds } from '../Utils/keys/auth-utils'
import { addTransactionCapability } from '../Utils/keys/key-store'
import { makeEventBuffer } from '../Utils/records/event-buffer'
import type { BinaryNode } from '../WABinary/types'
import type { EndHandler } from './core/connection'

export const logger = pino({ level: 'silent' })

export function memoryStore(): SignalKeyStore {
  const rows = new Map<string, unknown>()
  return {
    get: async (type, ids) => Object.fromEntries(ids.map(id => [id, rows.get(`${type}-${id}`)])) as never,
    async set(data: SignalDataSet) {
      for (const [type, entries] of Object.entries(data)) {
        for (const [id, value] of Object.entries(entries)) rows.set(`${type}-${id}`, value)
      }
    },
  }
}

export type ScriptedCore = ReturnType<typeof scriptedCore>

/** A fake core socket for tests: records what is sent and replies as scripted. */
export function scriptedCore(me: Me = { id: '100:7@s.whatsapp.net', lid: '1000:7@lid', name: 'Host' }) {
  const creds = { ...initAuthCreds(), me }
  const ev = makeEventBuffer(logger)
  ev.on('creds.update', update => Object.assign(creds, update))
  const ending = new AbortController()
  setMaxListeners(0, ending.signal)
  const endHandlers: EndHandler[] = []
  const sent: BinaryNode[] = []
  const answer = vi.fn((_request: BinaryNode): BinaryNode | undefined => undefined)
  const lids = new Map([['200@s.whatsapp.net', '2000@lid']])

  return {
    logger,
    ev,
    ws: new EventEmitter(),
    authState: { creds, keys: addTransactionCapability(memoryStore(), logger, { maxCommitRetries: 1 }) },
    get user() {
      return creds.me
    },
    signalRepository: {
      lidMapping: {
        getLIDForPN: async (pn: string) => lids.get(pn) ?? null,
        knownLIDForPN: async (pn: string) => lids.get(pn) ?? null,
        getPNForLID: async (lid: string) => (lid === '2000@lid' ? '200:0@s.whatsapp.net' : null),
      },
    },
    generateMessageTag: () => 'tag',
    /** Every stanza that was sent, in order. */
    sent,
    /** The server's reply to each request; `undefined` simulates a timeout. */
    answer,
    async query(request: BinaryNode) {
      sent.push(request)
      return answer(request)
    },
    async sendNode(stanza: BinaryNode) {
      sent.push(stanza)
    },
    sendUnifiedSession: async () => {},
    onUnexpectedError: vi.fn(),
    ended: ending.signal,
    registerSocketEndHandler: (handler: EndHandler) => endHandlers.push(handler),
    async end() {
      ending.abort()
      for (const handler of endHandlers) await handler(undefined)
    },
  }
}
