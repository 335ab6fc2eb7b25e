import { DisconnectReason } from '../../Types/connection'
import { statusCodeOf } from '../../Types/status-error'
import { inBatches } from '../../Utils/common/waiting'
import { extractDeviceJids } from '../../Utils/keys/signal'
import { jidDecode, jidEncode, jidNormalizedUser } from '../../WABinary/jid-utils'
import { USyncQuery, type USyncResultEntry } from '../../WAUSync/usync-query'
import { USyncUser } from '../../WAUSync/usync-user'
import { assertSessions, prepareSessions } from './sessions'
import { answeredInTime, type SendingState } from './state'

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

/**
 * The devices of these users. An address that names its device stands for itself; the others are looked up, in the cache
 * first if that is wanted. Fails when the service does not answer.
 */
export async function getUSyncDevices(
  sending: SendingState,
  jids: string[],
  useCache: boolean,
  ignoreZeroDevices: boolean,
): Promise<UserDevice[]> {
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
  const found = users.size ? await askForDevices(sending, [...users.values()]) : new Map<string, CachedDevice[]>()

  const listed = [...cached.values(), ...found.values()]
    .flat()
    .filter(({ device }) => device !== 0 || !ignoreZeroDevices)
    .map(entry => ({ ...entry, jid: jidOf(entry) }))
  return [...named, ...listed]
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

/** Asks the service, and keeps what it says. It may name a user by another address than it was asked for. */
async function askForDevices(sending: SendingState, jids: string[]): Promise<Map<string, CachedDevice[]>> {
  const { inner } = sending
  const usync = new USyncQuery().withContext('message').withDeviceProtocol().withLIDProtocol()
  for (const jid of jids) usync.withUser(new USyncUser().withId(jid))
  const { list } = await answeredInTime(inner.executeUSyncQuery(usync))

  const { me } = inner.authState.creds
  const devices = new Map<string, CachedDevice[]>()
  for (const device of extractDeviceJids(list, me?.id ?? '', me?.lid, false)) {
    devices.set(device.user, [...(devices.get(device.user) ?? []), device])
  }
  await Promise.all([remember(sending, devices), learnLIDs(sending, list, [...devices.values()].flat())])
  return devices
}

/**
 * Sessions lie under the LID, so a user who has one gets a new session with their phone there. Whoever is asked about is
 * about to be written to: the keys of their other devices are fetched at the same time.
 */
async function learnLIDs(sending: SendingState, list: USyncResultEntry[], devices: CachedDevice[]): Promise<void> {
  const { inner, config } = sending
  const mappings = list.flatMap(({ id: pn, lid }) => (lid ? [{ lid, pn }] : []))
  if (!mappings.length) return
  config.logger.trace('Storing LID maps from device call')
  await inner.signalRepository.lidMapping.storeLIDPNMappings(mappings)
  const lids = mappings.map(({ lid }) => lid)
  const renewPhones = assertSessions(sending, lids, true).catch(async error => {
    config.logger.warn({ error, count: lids.length }, 'failed to assert sessions for newly mapped LIDs')
    if (statusCodeOf(error) !== DisconnectReason.timedOut) return
    // A phone without a session would wait as long for the same keys again, and all later messages behind it
    const sessions = await inBatches(lids, inner.signalRepository.validateSession)
    if (!sessions.every(({ exists }) => exists)) throw error
  })
  const others = devices.filter(({ device }) => device !== 0).map(jidOf)
  await Promise.all([renewPhones, prepareSessions(sending, others)])
}

/** In the cache for the next messages, and in the store for the day when a user's sessions move to a LID. */
async function remember(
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
    // At once, or a message that can't leave would take its rows with it
    await keys.outsideTransaction(() => keys.set({ 'device-list': Object.fromEntries(rows) }))
    config.logger.debug({ userCount: rows.length }, 'stored user device lists for bulk migration')
  } catch (error) {
    config.logger.warn({ error }, 'failed to store user device lists')
  }
}
