import type { BinaryNode } from '../../lib/WABinary'
import type { Device, ErrorReply, KeyBundle, Link, Owner, PublicPreKey } from './devices'

/** A linked device that is a real client, the engine under test, rather than a simulated one. */
export class ClientDevice implements Device {
  /** Its uploaded one-time pre-keys that are still unused. */
  preKeys: PublicPreKey[] = []
  keyError?: ErrorReply
  /** Its connection while it is logged in. */
  link?: Link
  /** Whether it has left passive mode, so that stanzas are delivered at once. */
  active = false
  backlog: BinaryNode[] = []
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
    this.#unacknowledged.set(slotOf(stanza.tag, stanza.attrs.id, stanza.attrs.from), stanza)
    if (this.active) this.link?.send(stanza)
  }

  /** A receipt also acks its message. A retry receipt does not: a separate ack follows it. */
  acknowledge({ tag, attrs }: BinaryNode): void {
    if (attrs.type === 'retry' && tag === 'receipt') return
    this.#unacknowledged.delete(slotOf(tag === 'receipt' ? 'message' : attrs.class, attrs.id, attrs.to))
  }

  /** Leaves passive mode. The unacked stanzas become the offline queue, `backlog`, and are marked as offline. */
  activate(): void {
    this.active = true
    this.backlog = [...this.#unacknowledged.values()].map(stanza => ({
      ...stanza,
      attrs: { ...stanza.attrs, offline: '1' },
    }))
  }
}

/** Receipts for one message share its id, so stanzas other than messages are also keyed by sender. */
const slotOf = (tag: string | undefined, id: string | undefined, from: string | undefined) =>
  tag === 'message' ? `${tag} ${id}` : `${tag} ${id} ${from}`
