import { createDecipheriv, hkdfSync, randomBytes } from 'node:crypto'
import { pino } from 'pino'
import { createSyncKey, HASH_LABEL, KEYS_LABEL } from '../dev/service/app-state/ciphers'
import { Collection } from '../dev/service/app-state/collection'
import { emitMutations } from '../lib/Socket/chats/emit-mutations'
import { newInitialSync } from '../lib/Socket/chats/initial-sync'
import { persistLIDMappings } from '../lib/Socket/chats/lid-mappings'
import type { ChatsState } from '../lib/Socket/chats/state'
import { decodeSyncdSnapshot } from '../lib/Utils/chat-utils'
import { initAuthCreds } from '../lib/Utils/keys/auth-utils'
import { addTransactionCapability } from '../lib/Utils/keys/key-store'
import { makeEventBuffer } from '../lib/Utils/records/event-buffer'
import { proto } from '../ZIZidur'
import { longestStall, type Measurement, timeRatio } from './measure'

const NAME = 'critical_unblock_low'
const CONTACTS = 5000
const logger = pino({ level: 'silent' })
const creds = initAuthCreds()
const key = createSyncKey()

/** Processing a contacts snapshot, against only its decryption and LT hash expansion. Nothing is stored. */
export default async function measureAppState(): Promise<Measurement[]> {
  process.env.ZODADEZ_APP_STATE_KEYS_LABEL = KEYS_LABEL
  process.env.ZODADEZ_APP_STATE_HASH_LABEL = HASH_LABEL
  const snapshot = makeSnapshot()
  const blob = proto.SyncdSnapshot.encode(snapshot).finish()
  const values = snapshot.records!.map(({ value }) => value!.blob!)

  const ratio = await timeRatio(
    () => receive(blob),
    () => bareCryptography(values),
  )
  return [{ name: 'snapshot of 5,000 contacts', value: ratio, limit: 3 }, await longestStall(() => receive(blob))]
}

async function receive(blob: Uint8Array): Promise<void> {
  const ending = new AbortController()
  const ev = makeEventBuffer(logger)
  const keys = addTransactionCapability({ get: async () => ({}), set: async () => {} }, logger, { maxCommitRetries: 1 })
  const signalRepository = { lidMapping: { storeLIDPNMappings: async () => {} } }
  const core = { ev, authState: { creds, keys }, signalRepository, ended: ending.signal, registerSocketEndHandler() {} }
  const chats = { core, config: { logger }, initialSync: newInitialSync() } as unknown as ChatsState
  persistLIDMappings(chats)
  let contacts = 0
  ev.on('contacts.upsert', ({ length }) => (contacts += length))

  const { mutationMap } = await keys.transaction(() => {
    const getKey = async () => ({ keyData: key.data })
    return decodeSyncdSnapshot(NAME, proto.SyncdSnapshot.decode(blob), getKey, undefined, false)
  }, 'app-state')
  await emitMutations(chats, mutationMap, true)
  ev.flush()
  ending.abort()
  if (contacts !== CONTACTS) throw new Error(`${contacts} contacts have arrived`)
}

function bareCryptography(values: Uint8Array[]): void {
  const anyKey = randomBytes(32)
  for (const value of values) {
    const decipher = createDecipheriv('aes-256-cbc', anyKey, value.subarray(0, 16)).setAutoPadding(false)
    decipher.update(value.subarray(16, -32))
    decipher.final()
    hkdfSync('sha256', value.subarray(-32), '', HASH_LABEL, 128)
  }
}

function makeSnapshot(): proto.SyncdSnapshot {
  const contacts = Array.from({ length: CONTACTS }, (_, number) => ({
    index: ['contact', `49170${1_000_000 + number}@s.whatsapp.net`],
    value: {
      timestamp: 1_700_000_000_000 + number,
      contactAction: { fullName: `Guest Number ${number}`, firstName: 'Guest', lidJid: `7${1_000_000 + number}@lid` },
    },
  }))
  const collection = new Collection(NAME, () => key)
  collection.write(contacts, key, false)
  return collection.snapshot()!.snapshot
}
