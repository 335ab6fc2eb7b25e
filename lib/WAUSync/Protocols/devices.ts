import { assertNodeErrorFree, getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { USyncProtocol } from '../protocol'

export interface DeviceListEntry {
  id: number
  /** NaN for a device without a `key-index`. */
  keyIndex: number
  isHosted: boolean
}

export interface UserDevices {
  deviceList: DeviceListEntry[]
  keyIndex?: {
    timestamp: number
    signedKeyIndex?: Uint8Array
    expectedTimestamp?: number
  }
}

export class USyncDeviceProtocol implements USyncProtocol<UserDevices> {
  readonly name = 'devices'

  getQueryElement(): BinaryNode {
    return { tag: 'devices', attrs: { version: '2' } }
  }

  getUserElement(): null {
    return null
  }

  parser(node: BinaryNode): UserDevices {
    if (node.tag !== this.name) return { deviceList: [] }
    assertNodeErrorFree(node)

    const deviceList = getBinaryNodeChildren(getBinaryNodeChild(node, 'device-list'), 'device').map(({ attrs }) => ({
      id: Number(attrs.id),
      keyIndex: Number(attrs['key-index']),
      isHosted: attrs.is_hosted === 'true',
    }))
    const keyIndexList = getBinaryNodeChild(node, 'key-index-list')
    return keyIndexList ? { deviceList, keyIndex: keyIndexOf(keyIndexList) } : { deviceList }
  }
}

function keyIndexOf({ attrs, content }: BinaryNode): UserDevices['keyIndex'] {
  return {
    timestamp: Number(attrs.ts),
    signedKeyIndex: content instanceof Uint8Array ? content : undefined,
    expectedTimestamp: attrs.expected_ts ? Number(attrs.expected_ts) : undefined,
  }
}
