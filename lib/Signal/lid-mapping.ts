import { LRUCache } from 'lru-cache'
import { TimeMs } from '../Defaults/constants'
import { USER_SERVER } from '../Defaults/settings'
import type { SignalKeyStore, TransactionalKeyStore } from '../Types/auth'
import type { LIDMapping } from '../Types/events'
import type { Logger } from '../Types/logger'
import type { LIDMappingStore as LIDMappingOperations, PnToLIDFunc } from '../Types/signal'
import { makeMutex } from '../Utils/common/make-mutex'
import {
  HOSTED_DEVICE,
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

/**
 * Maps between a user's PN and LID. A mapping is between user parts, so it holds for all devices, hosted ones included.
 * When a user gets a new LID, the old one still resolves to the PN. The methods are bound, since callers pass them
 * around as functions.
 */
export class LIDMappingStore implements LIDMappingOperations {
  readonly getLIDsForPNs: LIDMappingOperations['getLIDsForPNs']
  readonly getPNsForLIDs: LIDMappingOperations['getPNsForLIDs']
  readonly #lidUsers: Index
  readonly #pnUsers: Index
  readonly #writing = makeMutex()

  constructor(
    private readonly keys: TransactionalKeyStore,
    private readonly logger: Logger,
    private readonly pnToLIDFunc?: PnToLIDFunc,
  ) {
    this.#lidUsers = makeIndex(keys, this.#trace, pnUser => pnUser)
    this.#pnUsers = makeIndex(keys, this.#trace, lidUser => `${lidUser}_reverse`)
    this.getLIDsForPNs = coalesced(
      keys,
      pns => this.#findLIDs(pns),
      ({ length }) => this.#trace(() => `Coalescing getLIDsForPNs request for ${length} PNs`),
    )
    this.getPNsForLIDs = coalesced(
      keys,
      lids => this.#findPNs(lids),
      ({ length }) => this.#trace(() => `Coalescing getPNsForLIDs request for ${length} LIDs`),
    )
  }

  readonly storeLIDPNMappings = async (pairs: LIDMapping[]): Promise<void> => {
    const users = pairs.flatMap(pair => {
      const found = usersOf(pair) ?? usersOf({ lid: pair.pn, pn: pair.lid })
      if (!found) this.logger.warn(`Invalid LID-PN mapping: ${pair.lid}, ${pair.pn}`)
      return found ? [found] : []
    })
    if (users.length) await this.#writing.mutex(() => this.#storeChanged(users))
  }

  readonly getLIDForPN = async (pn: string): Promise<string | null> =>
    (await this.getLIDsForPNs([pn]))?.[0]?.lid ?? null

  readonly getPNForLID = async (lid: string): Promise<string | null> =>
    (await this.getPNsForLIDs([lid]))?.[0]?.pn ?? null

  /** Like `getLIDForPN`, but only from the cache and the key store: it never sends a USync query. */
  readonly knownLIDForPN = async (pn: string): Promise<string | null> => {
    const user = userOf(pn)
    return toLID(pn, (await this.#lidUsers.find([user])).get(user))
  }

  readonly close = (): void => {
    this.#lidUsers.cache.clear()
    this.#pnUsers.cache.clear()
  }

  // Hot path: the log text is built only when trace logging is on
  readonly #trace: Trace = text => {
    if (this.logger.level === 'trace') this.logger.trace(text())
  }

  async #storeChanged(users: UserPair[]): Promise<void> {
    const known = await this.#lidUsers.find(users.map(({ pnUser }) => pnUser))
    const latest = new Map(users.map(({ pnUser, lidUser }) => [pnUser, lidUser]))
    // A process that is killed, or a full storage, may have left half a pair
    const reverse = await this.#pnUsers.find([...latest].flatMap(([pn, lid]) => (known.get(pn) === lid ? [lid] : [])))
    const changed = [...latest].filter(([pnUser, lidUser]) => {
      if (known.get(pnUser) !== lidUser || !reverse.has(lidUser)) return true
      this.logger.debug({ pnUser, lidUser }, 'LID mapping already exists, skipping')
      return false
    })
    if (!changed.length) return

    const pairMap = Object.fromEntries(changed)
    this.logger.trace({ pairMap }, `Storing ${changed.length} pn mappings`)
    // The PN's row last: when a known LID gets a new PN, that row alone would pass for the whole pair
    const rows = changed.flatMap(([pnUser, lidUser]) => [
      [this.#pnUsers.rowId(lidUser), pnUser],
      [this.#lidUsers.rowId(pnUser), lidUser],
    ])
    await this.keys.set({ 'lid-mapping': Object.fromEntries(rows) })
    for (const [pnUser, lidUser] of changed) {
      this.#lidUsers.cache.set(pnUser, lidUser)
      this.#pnUsers.cache.set(lidUser, pnUser)
    }
  }

  async #findLIDs(pns: string[]): Promise<LIDMapping[]> {
    const asked = pns.filter(isAnyPnUser)
    const users = asked.map(userOf)
    const found = await this.#lidUsers.find(users)
    const unknown = new Set(users.filter(user => !found.has(user)))
    for (const user of unknown) this.#trace(() => `No LID mapping found for PN user ${user}; batch getting from USync`)
    if (unknown.size) {
      for (const { pnUser, lidUser } of await this.#askService([...unknown])) found.set(pnUser, lidUser)
    }
    return asked.flatMap(jid => {
      const { user = '', device = 0 } = jidDecode(jid) ?? {}
      const lid = toLID(jid, found.get(user))
      if (!lid) return []
      const pn = unknown.has(user) && device === HOSTED_DEVICE ? jidEncode(user, 'hosted', device) : jid
      const source = unknown.has(user) ? 'USYNC success for ' : ''
      this.#trace(() => `getLIDForPN: ${source}${pn} \u2192 ${lid} (user mapping with device ${device})`)
      return [{ lid, pn }]
    })
  }

  async #askService(pnUsers: string[]): Promise<UserPair[]> {
    const answer = await this.pnToLIDFunc?.(pnUsers.map(user => jidEncode(user, USER_SERVER)))
    if (!answer?.length) {
      this.logger.warn('USync fetch yielded no results for pending PNs')
      return []
    }
    await this.storeLIDPNMappings(answer)
    return answer.flatMap(pair => usersOf(pair) ?? [])
  }

  async #findPNs(lids: string[]): Promise<LIDMapping[]> {
    const asked = lids.filter(isAnyLidUser)
    const found = await this.#pnUsers.find(asked.map(userOf))
    return asked.flatMap(lid => {
      const pnUser = found.get(userOf(lid))
      if (!pnUser) {
        this.#trace(() => `No reverse mapping found for LID user: ${userOf(lid)}`)
        return []
      }
      const pn = toPN(lid, pnUser)
      this.#trace(() => `Found reverse mapping: ${lid} \u2192 ${pn}`)
      return [{ lid, pn }]
    })
  }
}

type Trace = (text: () => string) => void
type Index = ReturnType<typeof makeIndex>

/** One direction of the mapping, with an LRU cache. A read says nothing about the reverse, which may have changed. */
function makeIndex(keys: SignalKeyStore, trace: Trace, rowId: (user: string) => string) {
  const cache = new LRUCache<string, string>({
    // Unlike `max`, this preallocates nothing: a phone without network makes 15 sockets a minute
    maxSize: 20_000,
    sizeCalculation: () => 1,
    ttl: 3 * TimeMs.Day,
    updateAgeOnGet: true,
  })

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
      // A mapping that was cached during the read is newer than the row.
      const mapped = cache.get(user) ?? rows.get(rowId(user))
      if (!mapped) continue
      found.set(user, mapped)
      cache.set(user, mapped)
    }
    return found
  }

  return { rowId, cache, find }
}

/** Coalesces concurrent look-ups of the same JIDs. The shared look-up runs outside any caller's transaction. */
function coalesced(
  keys: TransactionalKeyStore,
  find: (jids: string[]) => Promise<LIDMapping[]>,
  onCoalesced: (jids: string[]) => void,
) {
  const pending = new Map<string, Promise<LIDMapping[] | null>>()

  return async (jids: string[]): Promise<LIDMapping[] | null> => {
    if (!jids.length) return null
    const distinct = [...new Set(jids)]
    const key = [...distinct].sort().join()
    let lookUp = pending.get(key)
    if (lookUp) {
      onCoalesced(jids)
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

/** Device 99 is valid only on the hosted servers, whichever server the JID names. */
const isHosted = (pn: string) => isHostedPnUser(pn) || jidDecode(pn)?.device === HOSTED_DEVICE

const toLID = (pn: string, lidUser: string | undefined) =>
  lidUser ? transferDevice(pn, jidEncode(lidUser, isHosted(pn) ? 'hosted.lid' : 'lid')) : null

/** Always includes the device, even device 0, which `jidEncode` would omit. */
const toPN = (lid: string, pnUser: string) =>
  `${pnUser}:${jidDecode(lid)?.device ?? 0}@${isHostedLidUser(lid) ? 'hosted' : USER_SERVER}`
