import { getAllBinaryNodeChildren, getBinaryNodeChildren } from '../../../WABinary/generic-utils'
import { jidDecode } from '../../../WABinary/jid-utils'
import type { BinaryNode } from '../../../WABinary/types'
import type { CachedDevice, UserDevice } from '../../sending/devices'
import type { ReceivingState } from '../state'

const CHANGES: ReadonlySet<string> = new Set(['add', 'remove', 'update'])

/** Users have linked devices or removed them. Only lists that are in the cache are kept up to date: others are asked for. */
export async function onDevices({ inner, config }: ReceivingState, node: BinaryNode): Promise<undefined> {
  const { userDevicesCache, devicesMutex, signalRepository } = inner
  const [change] = getAllBinaryNodeChildren(node)
  const changed = getBinaryNodeChildren(change, 'device').flatMap(readDevice)
  config.logger.debug({ from: node.attrs.from, tag: change?.tag, count: changed.length }, 'device list changed')
  if (!change || !CHANGES.has(change.tag)) return

  await devicesMutex.mutex(async () => {
    if (change.tag === 'remove') await signalRepository.deleteSession(changed.map(({ jid }) => jid))
    for (const user of new Set(changed.map(device => device.user))) {
      const listed = changed.filter(device => device.user === user)
      const cached = change.tag === 'update' ? [] : ((await userDevicesCache.get<CachedDevice[]>(user)) ?? [])
      const others = cached.filter(({ device }) => !listed.some(other => other.device === device))
      const devices = change.tag === 'add' && cached.length ? [...others, ...listed] : others
      if (devices.length) await userDevicesCache.set(user, devices)
      else await userDevicesCache.del(user)
    }
  })
}

function readDevice({ attrs: { jid } }: BinaryNode): UserDevice[] {
  const { user, server, device = 0 } = jidDecode(jid) ?? {}
  return jid && user ? [{ jid, user, server, device }] : []
}
