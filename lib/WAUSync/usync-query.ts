import { getAllBinaryNodeChildren, getBinaryNodeChild } from '../WABinary/generic-utils'
import type { BinaryNode } from '../WABinary/types'
import { type BotProfile, USyncBotProfileProtocol } from './Protocols/bot-profile'
import { USyncContactProtocol } from './Protocols/contact'
import { USyncDeviceProtocol, type UserDevices } from './Protocols/devices'
import { USyncDisappearingModeProtocol, type UserDisappearingMode } from './Protocols/disappearing-mode'
import { USyncLIDProtocol } from './Protocols/lid'
import { USyncStatusProtocol, type UserStatus } from './Protocols/status'
import { USyncUsernameProtocol } from './Protocols/username'
import type { USyncProtocol } from './protocol'
import type { USyncUser } from './usync-user'

/** One user's result: a property for each protocol that the service answered. */
export interface USyncResultEntry {
  /** The user's JID. */
  id: string
  devices?: UserDevices
  contact?: boolean
  status?: UserStatus
  disappearing_mode?: UserDisappearingMode
  username?: string
  lid?: string
  bot?: BotProfile
}

export interface USyncResult {
  list: USyncResultEntry[]
  /** Always empty: the reply's side list is not parsed. */
  sideList: USyncResultEntry[]
}

/** Builds a USync query, which requests several protocols for several users in one IQ. */
export class USyncQuery {
  protocols: USyncProtocol[] = []
  users: USyncUser[] = []
  context = 'interactive'
  mode = 'query'

  withMode(mode: string): this {
    this.mode = mode
    return this
  }

  withContext(context: string): this {
    this.context = context
    return this
  }

  withUser(user: USyncUser): this {
    this.users.push(user)
    return this
  }

  withDeviceProtocol(): this {
    return this.withProtocol(new USyncDeviceProtocol())
  }

  withContactProtocol(): this {
    return this.withProtocol(new USyncContactProtocol())
  }

  withStatusProtocol(): this {
    return this.withProtocol(new USyncStatusProtocol())
  }

  withDisappearingModeProtocol(): this {
    return this.withProtocol(new USyncDisappearingModeProtocol())
  }

  withBotProfileProtocol(): this {
    return this.withProtocol(new USyncBotProfileProtocol())
  }

  withLIDProtocol(): this {
    return this.withProtocol(new USyncLIDProtocol())
  }

  withUsernameProtocol(): this {
    return this.withProtocol(new USyncUsernameProtocol())
  }

  /** Returns `undefined` unless the reply is an IQ result. Throws if a parser finds an error for any one user. */
  parseUSyncQueryResult(reply: BinaryNode | undefined): USyncResult | undefined {
    if (reply?.attrs.type !== 'result') return undefined

    const protocols = new Map(this.protocols.map(protocol => [protocol.name, protocol]))
    const users = getBinaryNodeChild(getBinaryNodeChild(reply, 'usync'), 'list')
    const list: USyncResultEntry[] = []
    for (const user of users ? getAllBinaryNodeChildren(users) : []) {
      if (!user.attrs.jid) continue
      const answers = getAllBinaryNodeChildren(user)
        .map(answer => [answer.tag, protocols.get(answer.tag)?.parser(answer)] as const)
        .filter(([, value]) => value !== null && value !== undefined)
      list.push({ ...Object.fromEntries(answers), id: user.attrs.jid })
    }
    return { list, sideList: [] }
  }

  private withProtocol(protocol: USyncProtocol): this {
    this.protocols.push(protocol)
    return this
  }
}
