import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { pino } from 'pino'
import { seededRandom } from '../../dev/random'
import type { SignalDataSet, SignalKeyStore } from '../Types/auth'
import type { E2ESession } from '../Types/signal'
import { Curve, generateSignalPubKey } from '../Utils/common/crypto'
import { initAuthCreds } from '../Utils/keys/auth-utils'
import { addTransactionCapability } from '../Utils/keys/key-store'
import { makeSignalRepository } from '.'

const random = seededRandom()

export const logger = pino({ level: 'silent' })

/** A device for tests, with an in-memory key store. Each store access takes a random time of up to `delayMs`. */
export function makeTestDevice({ delayMs = 0 } = {}) {
  const creds = initAuthCreds()
  const rows = new Map<string, unknown>()
  const wait = () => (delayMs ? sleep(random.fraction() * delayMs) : undefined)
  const store: SignalKeyStore = {
    place: randomUUID(),
    async get(type, ids) {
      await wait()
      return Object.fromEntries(ids.map(id => [id, (rows.get(`${type} ${id}`) ?? null) as never]))
    },
    async set(data: SignalDataSet) {
      await wait()
      for (const [type, entries] of Object.entries(data)) {
        for (const [id, value] of Object.entries(entries)) {
          if (value === null) rows.delete(`${type} ${id}`)
          else rows.set(`${type} ${id}`, value)
        }
      }
    },
  }
  const openSocket = (folder: SignalKeyStore) => {
    const keys = addTransactionCapability(folder, logger, { maxCommitRetries: 1 })
    return { keys, repository: makeSignalRepository({ creds, keys }, logger) }
  }
  const { keys, repository } = openSocket(store)
  let lastPreKeyId = 0

  return {
    creds,
    /** What is stored, under "type id". */
    rows,
    store,
    keys,
    repository,
    /** The key store and repository of a second socket on the same rows, as after a reconnect. */
    openNextSocket: () => openSocket({ ...store }),

    async publishKeys(): Promise<E2ESession> {
      const preKey = Curve.generateKeyPair()
      const preKeyId = ++lastPreKeyId
      await keys.set({ 'pre-key': { [preKeyId]: preKey } })
      const { keyId, keyPair, signature } = creds.signedPreKey
      return {
        registrationId: creds.registrationId,
        identityKey: generateSignalPubKey(creds.signedIdentityKey.public),
        signedPreKey: { keyId, publicKey: generateSignalPubKey(keyPair.public), signature },
        preKey: { keyId: preKeyId, publicKey: generateSignalPubKey(preKey.public) },
      }
    },
  }
}

export type TestDevice = ReturnType<typeof makeTestDevice>
