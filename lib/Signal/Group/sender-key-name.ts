import type { ProtocolAddress } from '../../Types/auth'

/** Identifies one device's sender key in one chat. Serialised, it is the id of its key store row. */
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
