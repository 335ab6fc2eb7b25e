import { LRUCache } from 'lru-cache'
import { TimeMs } from '../Defaults/constants'
import { USER_SERVER } from '../Defaults/settings'
import type { SignalKeyStore, TransactionalKeyStore } from '../Types/auth'
import type { LIDMapping } from '../Types/events'
import type { Logger } from '../Types/logger'
import type { LIDMappingStore } from '../Types/signal'
import { makeMutex } from '../Utils/common/make-mutex'
import {
  isAnyLidUser,
  isAnyPnUser,
  isHostedLidUser,
  isHostedPnUser,
  isLidUser,
  isPnUser,
  jidDecode,
  jidEncode,
  transferDevice,
} from '../WABinary/jid-utils'

/** Asks the service for the LIDs of phone numbers. */
export type PnToLIDFunc = (pns: string[]) => Promise<LIDMapping[] | undefined>

/** What is known on this device, for those who can't wait for the service. */
export interface LocalLIDMapping extends LIDMappingStore {
  knownLIDForPN(pn: string): Promise<string | null>
  /** The same as far as it is in memory, where every mapping is that this store has read or written lately. */
  cachedLIDForPN(pn: string): string | null
}

/**
 * Every user has two addresses, a phone number and a LID. A mapping joins the two users; it holds for all their devices,
 * hosted ones included. When a user gets another LID, messages under the earlier one still lead to the phone number.
 */
export function makeLIDMappingStore(
  keys: TransactionalKeyStore,
  logger: Logger,
  pnToLIDFunc?: PnToLIDFunc,
): LocalLIDMapping {
  // Every message comes by here: a text is built only when somebody reads it
  const trace: Trace = text => {
    if (logger.level === 'trace') logger.trace(text())
  }
  const lidUsers = makeIndex(keys, trace, pnUser => pnUser)
  const pnUsers = makeIndex(keys, trace, lidUser => `${lidUser}_reverse`)
  const { mutex: writeInTurn } = makeMutex()

  async function storeLIDPNMappings(pairs: LIDMapping[]): Promise<void> {
    const users = pairs.flatMap(pair => {
      const found = usersOf(pair) ?? usersOf({ lid: pair.pn, pn: pair.lid })
      if (!found) logger.warn(`Invalid LID-PN mapping: ${pair.lid}, ${pair.pn}`)
      return found ? [found] : []
    })
    if (users.length) await writeInTurn(() => storeChanged(users))
  }

  async function storeChanged(users: UserPair[]): Promise<void> {
    const known = await lidUsers.find(users.map(({ pnUser }) => pnUser))
    const latest = new Map(users.map(({ pnUser, lidUser }) => [pnUser, lidUser]))
    const changed = [...latest].filter(([pnUser, lidUser]) => {
      if (known.get(pnUser) !== lidUser) return true
      logger.debug({ pnUser, lidUser }, 'LID mapping already exists, skipping')
      return false
    })
    if (!changed.length) return

    const pairMap = Object.fromEntries(changed)
    logger.trace({ pairMap }, `Storing ${changed.length} pn mappings`)
    const rows = changed.flatMap(([pnUser, lidUser]) => [
      [lidUsers.rowId(pnUser), lidUser],
      [pnUsers.rowId(lidUser), pnUser],
    ])
    await keys.set({ 'lid-mapping': Object.fromEntries(rows) })
    for (const [pnUser, lidUser] of changed) {
      lidUsers.cache.set(pnUser, lidUser)
      pnUsers.cache.set(lidUser, pnUser)
    }
  }

  async function findLIDs(pns: string[]): Promise<LIDMapping[]> {
    const asked = pns.filter(isAnyPnUser)
    const users = asked.map(userOf)
    const found = await lidUsers.find(users)
    const unknown = new Set(users.filter(user => !found.has(user)))
    for (const user of unknown) trace(() => `No LID mapping found for PN user ${user}; batch getting from USync`)
    if (unknown.size) {
      for (const { pnUser, lidUser } of await askService([...unknown])) found.set(pnUser, lidUser)
    }
    return asked.flatMap(pn => {
      const { user = '', device = 0 } = jidDecode(pn) ?? {}
      const lid = toLID(pn, found.get(user))
      if (!lid) return []
      const source = unknown.has(user) ? 'USYNC success for ' : ''
      trace(() => `getLIDForPN: ${source}${pn} → ${lid} (user mapping with device ${device})`)
      return [{ lid, pn }]
    })
  }

  async function askService(pnUsers: string[]): Promise<UserPair[]> {
    const answer = await pnToLIDFunc?.(pnUsers.map(user => jidEncode(user, USER_SERVER)))
    if (!answer?.length) {
      logger.warn('USync fetch yielded no results for pending PNs')
      return []
    }
    await storeLIDPNMappings(answer)
    return answer.flatMap(pair => usersOf(pair) ?? [])
  }

  async function findPNs(lids: string[]): Promise<LIDMapping[]> {
    const asked = lids.filter(isAnyLidUser)
    const found = await pnUsers.find(asked.map(userOf))
    return asked.flatMap(lid => {
      const pnUser = found.get(userOf(lid))
      if (!pnUser) {
        trace(() => `No reverse mapping found for LID user: ${userOf(lid)}`)
        return []
      }
      const pn = toPN(lid, pnUser)
      trace(() => `Found reverse mapping: ${lid} → ${pn}`)
      return [{ lid, pn }]
    })
  }

  const getLIDsForPNs = shared(keys, findLIDs, ({ length }) =>
    trace(() => `Coalescing getLIDsForPNs request for ${length} PNs`),
  )
  const getPNsForLIDs = shared(keys, findPNs, ({ length }) =>
    trace(() => `Coalescing getPNsForLIDs request for ${length} LIDs`),
  )

  return {
    storeLIDPNMappings,
    getLIDsForPNs,
    getPNsForLIDs,
    getLIDForPN: async pn => (await getLIDsForPNs([pn]))?.[0]?.lid ?? null,
    getPNForLID: async lid => (await getPNsForLIDs([lid]))?.[0]?.pn ?? null,

    knownLIDForPN: async pn => toLID(pn, (await lidUsers.find([userOf(pn)])).get(userOf(pn))),
    cachedLIDForPN: pn => toLID(pn, lidUsers.cache.get(userOf(pn))),

    close() {
      lidUsers.cache.clear()
      pnUsers.cache.clear()
    },
  }
}

type Trace = (text: () => string) => void

/** One direction of the mapping. What it reads says nothing about the other: that may have changed since. */
function makeIndex(keys: SignalKeyStore, trace: Trace, rowId: (user: string) => string) {
  const cache = new LRUCache<string, string>({ max: 20_000, ttl: 3 * TimeMs.Day, updateAgeOnGet: true })

  async function find(users: string[]): Promise<Map<string, string>> {
    const found = new Map<string, string>()
    const missing = new Set<string>()
    for (const user of users) {
      const cached = cache.get(user)
      if (cached) found.set(user, cached)
      else missing.add(user)
    }
    if (!missing.size) return found

    trace(() => `Batch fetching ${missing.size} LID mappings from database`)
    const rows = new Map(Object.entries(await keys.get('lid-mapping', [...missing].map(rowId))))
    for (const user of missing) {
      // A mapping that was stored meanwhile is newer than the row.
      const other = cache.get(user) ?? rows.get(rowId(user))
      if (!other) continue
      found.set(user, other)
      cache.set(user, other)
    }
    return found
  }

  return { rowId, cache, find }
}

/** Equal look-ups at the same time are one, which belongs to none of the callers' transactions. */
function shared(
  keys: TransactionalKeyStore,
  find: (jids: string[]) => Promise<LIDMapping[]>,
  onJoined: (jids: string[]) => void,
) {
  const pending = new Map<string, Promise<LIDMapping[] | null>>()

  return async (jids: string[]): Promise<LIDMapping[] | null> => {
    if (!jids.length) return null
    const distinct = [...new Set(jids)]
    const key = [...distinct].sort().join()
    let lookUp = pending.get(key)
    if (lookUp) {
      onJoined(jids)
    } else {
      lookUp = keys
        .outsideTransaction(() => find(distinct))
        .then(found => (found.length ? found : null))
        .finally(() => pending.delete(key))
      pending.set(key, lookUp)
    }
    return lookUp
  }
}

interface UserPair {
  pnUser: string
  lidUser: string
}

function usersOf({ lid, pn }: LIDMapping): UserPair | undefined {
  const pair = { pnUser: userOf(pn), lidUser: userOf(lid) }
  return isPnUser(pn) && isLidUser(lid) && pair.pnUser && pair.lidUser ? pair : undefined
}

const userOf = (jid: string) => jidDecode(jid)?.user ?? ''

const toLID = (pn: string, lidUser: string | undefined) =>
  lidUser ? transferDevice(pn, jidEncode(lidUser, isHostedPnUser(pn) ? 'hosted.lid' : 'lid')) : null

/** Names the device in any case, the phone itself included. */
const toPN = (lid: string, pnUser: string) =>
  `${pnUser}:${jidDecode(lid)?.device ?? 0}@${isHostedLidUser(lid) ? 'hosted' : USER_SERVER}`
