import { getAllBinaryNodeChildren, getBinaryNodeChildren } from '../../../WABinary/generic-utils'
import { jidDecode, jidNormalizedUser } from '../../../WABinary/jid-utils'
import type { BinaryNode } from '../../../WABinary/types'
import type { CachedDevice, UserDevice } from '../../sending/devices'
import { isOwnUser } from '../../sending/outgoing'
import { outlineOf } from '../stanza-outline'
import type { ReceivingState } from '../state'

/** A user has linked or removed devices. */
export async function handleDevicesNotification(receiving: ReceivingState, node: BinaryNode): Promise<undefined> {
  try {
    await applyDeviceChange(receiving, node)
  } catch (error) {
    receiving.config.logger.error({ error, node: outlineOf(node) }, 'failed to handle devices notification')
  }
}

async function applyDeviceChange(receiving: ReceivingState, node: BinaryNode): Promise<void> {
  const { inner, config } = receiving
  const { logger } = config
  const { me } = inner.authState.creds
  const from = jidNormalizedUser(node.attrs.from)
  const [change] = getAllBinaryNodeChildren(node)
  if (!change) return logger.debug({ from }, 'devices notification missing child, skipping')

  const listed = getBinaryNodeChildren(change, 'device')
  const deviceJids = listed.map(({ attrs }) => attrs.jid)
  if (me && isOwnUser(me, from)) logger.info({ deviceJids }, 'got my own devices')
  if (!listed.length) return logger.debug({ from, tag: change.tag }, 'no devices in notification, skipping')

  const byUser = new Map<string, UserDevice[]>()
  for (const jid of deviceJids) {
    const { user, server, device = 0 } = jidDecode(jid) ?? {}
    if (jid && user) byUser.set(user, [...(byUser.get(user) ?? []), { jid, user, server, device }])
    else if (jid) logger.debug({ jid }, 'failed to decode device jid, skipping')
  }
  await inner.devicesMutex.mutex(async () => {
    for (const [user, devices] of byUser) await updateDevices(receiving, user, change, devices)
  })
}

/** Patches only cached device lists; the others are fetched by USync when needed. */
async function updateDevices(
  { inner, config }: ReceivingState,
  user: string,
  { tag, attrs }: BinaryNode,
  changed: UserDevice[],
): Promise<void> {
  const { userDevicesCache: cache, signalRepository } = inner
  const { logger } = config
  if (tag === 'update') {
    logger.debug({ user }, `${user}'s device list updated, dropping cached devices`)
    await cache.del(user)
    return
  }
  if (tag === 'remove') await signalRepository.deleteSession(changed.map(({ jid }) => jid))

  const cached = await cache.get<CachedDevice[]>(user)
  if (!cached?.length) return logger.debug({ user, tag }, 'device list not cached, deferring to USync refresh')
  if (tag !== 'add' && tag !== 'remove') return logger.debug({ tag }, 'Unknown device list change tag')

  logger.info(
    { deviceHash: attrs.device_hash, count: changed.length },
    tag === 'add' ? 'devices added' : 'devices removed',
  )
  const others = cached.filter(({ device }) => !changed.some(other => other.device === device))
  const added = tag === 'add' ? changed.map(({ jid: _, ...device }) => device) : []
  const devices = [...others, ...added]
  if (devices.length) await cache.set(user, devices)
  else await cache.del(user)
}
