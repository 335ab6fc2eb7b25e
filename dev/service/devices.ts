import { type BinaryNode, jidDecode, jidEncode } from '../../lib/WABinary'

/** The person a device belongs to. */
export interface Owner {
  readonly name: string
  /** Address by phone number. */
  readonly pn: string
  /** Address that does not tell the number. */
  readonly lid: string | undefined
}

/** Whoever can be written to: a person or a group. */
export interface Chat {
  readonly jid: string
  /** All devices that are to read it. */
  readonly readers: Device[]
}

export interface PublicPreKey {
  id: number
  /** 32 bytes. */
  key: Uint8Array
}

/** What others need to write to a device that they never met. */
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

/** An open connection, as far as a device needs it. */
export interface Link {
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
  /** Stands in place of its keys when someone asks for them: a stale device, for one. */
  keyError?: ErrorReply
  /** Takes one of its one-time pre-keys, if any are left. */
  takeKeyBundle(): KeyBundle
  deliver(stanza: BinaryNode): void
}

/** The address of one device of a user. */
export function deviceAddress(user: string, number: number): string {
  const { user: name, server } = jidDecode(user)!
  return jidEncode(name, server, number)
}

/** How a device writes: under its user's LID where that is wanted and known. */
export const addressOf = ({ owner, number }: Device, byLid: boolean): string =>
  deviceAddress((byLid && owner.lid) || owner.pn, number)

/** A message as a device got it. */
export interface Received {
  device: number
  id: string
  /** The device that wrote it. */
  from: string
  /** Set when it came in a group. */
  group?: string
}
