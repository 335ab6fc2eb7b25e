import { LRUCache } from 'lru-cache'
import type { SocketConfig } from '../Types/config'
import { addressOf } from './address'
import { makeGroupSessions } from './group-sessions'
import { LIDMappingStore } from './lid-mapping'
import { deleteSession, migrateSession } from './migration'
import {
  buildSession,
  decryptMessage,
  decryptPreKeyMessage,
  encryptMessage,
  PREKEY_TYPE,
  type SessionRecord,
} from './Session'
import { migrateToLID, type SessionRows, sessionRowOf, withSessionRow } from './session-rows'
import { makeSignalStorage } from './storage'

/** All Signal encryption and decryption for one socket. Apart from caches, its state is in the key store. */
export const makeSignalRepository: SocketConfig['makeSignalRepository'] = (auth, logger, pnToLIDFunc) => {
  const { keys } = auth
  const lidMapping = new LIDMappingStore(keys, logger, pnToLIDFunc)
  const storage = makeSignalStorage(auth, logger)
  const skip = async () => {}
  const readOnlyStorage = { ...storage, storeSession: skip, saveIdentity: skip, removePreKey: skip }
  const rows: SessionRows = {
    keys,
    lidMapping,
    migratedSessionCache: new LRUCache({ maxSize: 10_000, sizeCalculation: () => 1 }),
  }

  async function findRecord(jid: string): Promise<SessionRecord | null> {
    const record = await storage.loadSession(await sessionRowOf(rows, jid))
    return record?.open ? record : storage.loadSession(await migrateToLID(rows, jid))
  }

  return {
    ...makeGroupSessions(keys),

    decryptMessage: ({ jid, type, ciphertext, budget, isPreview }) =>
      withSessionRow(rows, jid, id => {
        const decrypt = type === 'pkmsg' ? decryptPreKeyMessage : decryptMessage
        return decrypt(isPreview ? readOnlyStorage : storage, id, ciphertext, budget)
      }),

    async encryptMessage({ jid, data }) {
      const { type, body } = await withSessionRow(rows, jid, id => encryptMessage(storage, id, data))
      return { type: type === PREKEY_TYPE ? 'pkmsg' : 'msg', ciphertext: body }
    },

    async getSessionInfo(jid) {
      const open = (await findRecord(jid))?.open
      return open ? { baseKey: Buffer.from(open.baseKey), registrationId: open.registrationId } : null
    },

    async injectE2ESession({ jid, session }) {
      logger.trace({ jid }, 'injecting E2EE session')
      await withSessionRow(rows, jid, id => buildSession(storage, id, session))
    },

    jidToSignalProtocolAddress: addressOf,
    lidMapping,

    async validateSession(jid) {
      try {
        const record = await findRecord(jid)
        if (!record) return { exists: false, reason: 'no session' }
        return record.open ? { exists: true } : { exists: false, reason: 'no open session' }
      } catch {
        return { exists: false, reason: 'validation error' }
      }
    },

    deleteSession: jids => deleteSession(rows, jids),
    migrateSession: (fromJid, toJid) => migrateSession(rows, logger, fromJid, toJid),
    close() {
      rows.migratedSessionCache.clear()
      lidMapping.close()
    },
  }
}
