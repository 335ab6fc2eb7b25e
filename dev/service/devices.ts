import { type BinaryNode, jidDecode, jidEncode } from '../../lib/WABinary'

/** The person a device belongs to. */
export interface Owner {
  readonly name: string
  /** The phone-number JID. */
  readonly pn: string
  /** Absent for an account without a LID. */
  readonly lid: string | undefined
}

/** A message's destination: a user or a group. */
export interface Chat {
  readonly jid: string
  /** All recipient devices. */
  readonly readers: Device[]
}

export interface PublicPreKey {
  id: number
  /** 32 bytes. */
  key: Uint8Array
}

/** What a peer needs to start a Signal session with a device. */
export interface KeyBundle {
  registrationId: number
  identityKey: Uint8Array
  signedPreKey: PublicPreKey & { signature: Uint8Array }
  preKey?: PublicPreKey
}

export interface ErrorReply {
  code: number
  text: string
}

/** The part of a connection that a device uses. */
export interface DeviceConnection {
  send(stanza: BinaryNode): void
  streamError(error: { code?: number; reason?: string; type?: string }): void
}

/** A phone or linked device as the service sees it. */
export interface Device {
  readonly owner: Owner
  /** 0 is the phone. */
  readonly number: number
  /** The device's place in the account's list of linked devices. The phone has none. */
  readonly keyIndex?: number
  /** Returned instead of its key bundle, for example to simulate a stale device. */
  keyError?: ErrorReply
  /** Consumes one of its one-time pre-keys, if any are left. */
  takeKeyBundle(): KeyBundle
  deliver(stanza: BinaryNode): void
}

/** The JID of one of a user's devices. */
export function deviceAddress(user: string, number: number): string {
  const { user: name, server } = jidDecode(user)!
  return jidEncode(name, server, number)
}

/** A device's JID: by LID if `byLid` and the user has one, else by PN. */
export const addressOf = ({ owner, number }: Device, byLid: boolean): string =>
  deviceAddress((byLid && owner.lid) || owner.pn, number)

/** Identifies a message that a device has received. */
export interface Received {
  device: number
  id: string
  /** The JID of the sending device. */
  from: string
  /** Set when it came in a group. */
  group?: string
}
