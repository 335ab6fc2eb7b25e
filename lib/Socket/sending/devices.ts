import { DisconnectReason } from '../../Types/connection'
import { statusCodeOf } from '../../Types/status-error'
import { inBatches } from '../../Utils/common/waiting'
import { extractDeviceJids } from '../../Utils/keys/signal'
import { isLidUser, isPnUser, jidDecode, jidEncode, jidNormalizedUser } from '../../WABinary/jid-utils'
import { USyncQuery, type USyncResultEntry } from '../../WAUSync/usync-query'
import { USyncUser } from '../../WAUSync/usync-user'
import { isOwnUser } from './outgoing'
import { assertSessions, prepareSessions } from './sessions'
import { type SendingState, withReplyTimeout } from './state'

/** One device of a user, as the cache holds it. */
export interface CachedDevice {
  user: string
  /** 0 is the phone. */
  device: number
  server?: string
  domainType?: number
}

export interface UserDevice extends CachedDevice {
  jid: string
}

const jidOf = ({ user, server = '', device }: CachedDevice) => jidEncode(user, server, device)

/** Sets up sessions after a USync reply that named LIDs. Receives those LIDs and all devices in the reply. */
type SessionSetup = (sending: SendingState, lids: string[], devices: CachedDevice[]) => Promise<unknown>

/**
 * The devices of these users. A JID with a device part is returned as it is; the others are looked up, in the cache
 * first if `useCache` is set. Rejects if the server does not reply.
 */
export async function getUSyncDevices(
  sending: SendingState,
  jids: string[],
  useCache: boolean,
  ignoreZeroDevices: boolean,
): Promise<UserDevice[]> {
  const { named, listed } = await lookUpDevices(sending, jids, useCache, renewPhoneSessions)
  return [...named, ...listed.filter(({ device }) => device !== 0 || !ignoreZeroDevices)]
}

/**
 * Like `getUSyncDevices`, for a message about to be encrypted: also prefetches the key bundles of companion devices.
 */
export async function getDevicesForSend(
  sending: SendingState,
  jids: string[],
  useCache: boolean,
): Promise<UserDevice[]> {
  const { named, listed } = await lookUpDevices(sending, jids, useCache, prefetchSessions)
  return [...named, ...listed]
}

async function lookUpDevices(sending: SendingState, jids: string[], useCache: boolean, setUpSessions: SessionSetup) {
  const { logger } = sending.config
  const named: UserDevice[] = []
  const users = new Map<string, string>()
  for (const jid of jids) {
    const { user, device } = jidDecode(jid) ?? {}
    if (!user) continue
    if (device !== undefined && device >= 0) named.push({ user, device, jid })
    else users.set(user, jidNormalizedUser(jid))
  }

  if (!useCache) logger.debug('not using cache for devices')
  const cached = useCache ? await readCache(sending, [...users.keys()]) : new Map<string, CachedDevice[]>()
  for (const user of cached.keys()) {
    logger.trace({ user }, 'using cache for devices')
    users.delete(user)
  }
  const found = users.size ? await queryDevices(sending, [...users.values()], setUpSessions) : []
  return { named, listed: [...[...cached.values()].flat(), ...found].map(entry => ({ ...entry, jid: jidOf(entry) })) }
}

async function readCache(
  { userDevicesCache: cache }: SendingState,
  users: string[],
): Promise<Map<string, CachedDevice[]>> {
  const read = async (user: string) => [user, await cache.get<CachedDevice[]>(user)] as const
  const found = cache.mget
    ? Object.entries(await cache.mget<CachedDevice[]>(users))
    : await Promise.all(users.map(read))
  return new Map(found.flatMap(([user, devices]) => (devices ? [[user, devices]] : [])))
}

/** Runs the USync query and caches the result. The reply may name a user by a different JID than the query did. */
async function queryDevices(
  sending: SendingState,
  jids: string[],
  setUpSessions: SessionSetup,
): Promise<CachedDevice[]> {
  const { inner } = sending
  const usync = new USyncQuery().withContext('message').withDeviceProtocol().withLIDProtocol()
  for (const jid of jids) usync.withUser(new USyncUser().withId(jid))
  const { list } = await withReplyTimeout(inner.executeUSyncQuery(usync))

  const { me } = inner.authState.creds
  const devices = new Map<string, CachedDevice[]>()
  for (const device of extractDeviceJids(list, me?.id ?? '', me?.lid, false)) {
    devices.set(device.user, [...(devices.get(device.user) ?? []), device])
  }
  const all = [...devices.values()].flat()
  const lids = await storeLIDs(sending, list)
  await storeSubstitutedLID(sending, jids, list)
  // Cached only once the LIDs are stored: a list in the cache is not looked up again, nor are its LIDs
  await Promise.all([saveDeviceLists(sending, devices), lids.length && setUpSessions(sending, lids, all)])
  return all
}

/** Stores the LID mappings in a USync reply, and returns the LIDs. */
async function storeLIDs({ inner, config }: SendingState, list: USyncResultEntry[]): Promise<string[]> {
  const mappings = list.flatMap(({ id: pn, lid }) => (lid ? [{ lid, pn }] : []))
  if (!mappings.length) return []
  config.logger.trace('Storing LID maps from device call')
  await inner.signalRepository.lidMapping.storeLIDPNMappings(mappings)
  return mappings.map(({ lid }) => lid)
}

/**
 * The reply may list a phone number under its LID alone. If exactly one user was substituted, the pair is unambiguous.
 * Without the mapping, a retry receipt from that LID would not find the message in the phone number's chat.
 */
async function storeSubstitutedLID({ inner }: SendingState, asked: string[], list: USyncResultEntry[]): Promise<void> {
  const { me } = inner.authState.creds
  if (!me?.lid) return
  const unmatchedOthers = (jids: string[], counterparts: string[]) => {
    const excluded = new Set(counterparts)
    return jids.filter(jid => !excluded.has(jid) && !isOwnUser(me, jid))
  }
  const answered = list.map(({ id }) => id)
  const [pn, ...morePNs] = unmatchedOthers(asked, answered)
  const [lid, ...moreLIDs] = unmatchedOthers(answered, asked)
  if (!pn || !lid || morePNs.length || moreLIDs.length || !isPnUser(pn) || !isLidUser(lid)) return
  await inner.signalRepository.lidMapping.storeLIDPNMappings([{ lid, pn }])
}

/** Sessions are stored by LID, so force a new one with each LID's primary device. Returns the error, if any. */
async function renewPhoneSessions(sending: SendingState, lids: string[]): Promise<unknown> {
  try {
    await assertSessions(sending, lids, true)
    return undefined
  } catch (error) {
    sending.config.logger.warn({ error, count: lids.length }, 'failed to assert sessions for newly mapped LIDs')
    return error
  }
}

/** Fetches companion and primary key bundles in parallel, saving a round trip. Encryption refetches missing ones. */
async function prefetchSessions(sending: SendingState, lids: string[], devices: CachedDevice[]): Promise<void> {
  const { inner, config } = sending
  const companions = devices.filter(({ device }) => device !== 0).map(jidOf)
  const [failure] = await Promise.all([
    renewPhoneSessions(sending, lids),
    prepareSessions(sending, companions).catch(error => config.logger.warn({ error }, 'failed to fetch keys ahead')),
  ])
  if (statusCodeOf(failure) !== DisconnectReason.timedOut) return
  // Fail now if a recipient's phone has no session: a refetch would time out too, blocking all later messages
  const recipients = lids.filter(lid => !isOwnUser(inner.authState.creds.me!, lid))
  const sessions = await inBatches(recipients, inner.signalRepository.validateSession)
  if (!sessions.every(({ exists }) => exists)) throw failure
}

/** Caches the device lists for later messages, and stores them for a later session migration from PN to LID. */
async function saveDeviceLists(
  { inner, config, userDevicesCache: cache, devicesMutex }: SendingState,
  devices: Map<string, CachedDevice[]>,
): Promise<void> {
  if (!devices.size) return
  await devicesMutex.mutex(async () => {
    if (cache.mset) await cache.mset([...devices].map(([key, value]) => ({ key, value })))
    else for (const [user, list] of devices) await cache.set(user, list)
  })
  const rows = [...devices].map(([user, list]) => [user, list.map(({ device }) => device.toString())])
  const { keys } = inner.authState
  try {
    // Outside the transaction, or a failed send would roll these rows back
    await keys.outsideTransaction(() => keys.set({ 'device-list': Object.fromEntries(rows) }))
    config.logger.debug({ userCount: rows.length }, 'stored user device lists for bulk migration')
  } catch (error) {
    config.logger.warn({ error }, 'failed to store user device lists')
  }
}
