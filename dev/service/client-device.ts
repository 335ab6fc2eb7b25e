import type { BinaryNode } from '../../lib/WABinary'
import type { Device, DeviceConnection, ErrorReply, KeyBundle, Owner, PublicPreKey } from './devices'

/** A linked device that is a real client, the engine under test, rather than a simulated one. */
export class ClientDevice implements Device {
  /** Its uploaded one-time pre-keys that are still unused. */
  preKeys: PublicPreKey[] = []
  keyError?: ErrorReply
  /** Its connection while it is logged in. */
  connection?: DeviceConnection
  /** Whether it has left passive mode, so that stanzas are delivered at once. */
  active = false
  offlineQueue: BinaryNode[] = []
  readonly #unacknowledged = new Map<string, BinaryNode>()

  constructor(
    readonly owner: Owner,
    readonly number: number,
    readonly keyIndex: number,
    /** Its Noise static public key, which authenticates its logins. */
    readonly noiseKey: Uint8Array,
    public keys: Omit<KeyBundle, 'preKey'>,
  ) {}

  takeKeyBundle(): KeyBundle {
    return { ...this.keys, preKey: this.preKeys.shift() }
  }

  /** A stanza that is not acked goes into the offline queue of the next login. */
  deliver(stanza: BinaryNode): void {
    this.#unacknowledged.set(keyOf(stanza.tag, stanza.attrs.id, stanza.attrs.from), stanza)
    if (this.active) this.connection?.send(stanza)
  }

  /** A receipt also acks its message. A retry receipt does not: a separate ack follows it. */
  acknowledge({ tag, attrs }: BinaryNode): void {
    if (attrs.type === 'retry' && tag === 'receipt') return
    this.#unacknowledged.delete(keyOf(tag === 'receipt' ? 'message' : attrs.class, attrs.id, attrs.to))
  }

  /** Leaves passive mode. The unacked stanzas become the offline queue, each marked as offline. */
  activate(): void {
    this.active = true
    this.offlineQueue = [...this.#unacknowledged.values()].map(stanza => ({
      ...stanza,
      attrs: { ...stanza.attrs, offline: '1' },
    }))
  }
}

/** Receipts for one message share its id, so stanzas other than messages are also keyed by sender. */
const keyOf = (tag: string | undefined, id: string | undefined, from: string | undefined) =>
  tag === 'message' ? `${tag} ${id}` : `${tag} ${id} ${from}`
