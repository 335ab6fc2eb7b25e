import type { ProtocolAddress } from '../../Types/auth'

/** Names the key that one device uses in one chat, and the row in which it is stored. */
export class SenderKeyName {
  constructor(
    readonly groupId: string,
    readonly sender: ProtocolAddress,
  ) {}

  serialize(): string {
    return `${this.groupId}::${this.sender.name}::${this.sender.deviceId}`
  }

  toString(): string {
    return this.serialize()
  }
}
