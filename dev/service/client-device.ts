import type { BinaryNode } from '../../lib/WABinary'
import type { Device, ErrorReply, KeyBundle, Link, Owner, PublicPreKey } from './devices'

/** A linked device that is a client of its own: the engine under test. */
export class ClientDevice implements Device {
  /** One-time pre-keys in stock. */
  preKeys: PublicPreKey[] = []
  keyError?: ErrorReply
  /** Its connection while it is logged in. */
  link?: Link
  /** Whether it has asked for what others send. */
  active = false
  backlog: BinaryNode[] = []
  readonly #unacknowledged = new Map<string, BinaryNode>()

  constructor(
    readonly owner: Owner,
    readonly number: number,
    readonly keyIndex: number,
    /** Public half of the key with which it logs in. */
    readonly noiseKey: Uint8Array,
    public keys: Omit<KeyBundle, 'preKey'>,
  ) {}

  takeKeyBundle(): KeyBundle {
    return { ...this.keys, preKey: this.preKeys.shift() }
  }

  /** What is not acknowledged is sent again after the next login. */
  deliver(stanza: BinaryNode): void {
    this.#unacknowledged.set(slotOf(stanza.tag, stanza.attrs.id, stanza.attrs.from), stanza)
    if (this.active) this.link?.send(stanza)
  }

  /** A receipt answers a message; one that asks for it again leaves that to the ack that follows. */
  acknowledge({ tag, attrs }: BinaryNode): void {
    if (attrs.type === 'retry' && tag === 'receipt') return
    this.#unacknowledged.delete(slotOf(tag === 'receipt' ? 'message' : attrs.class, attrs.id, attrs.to))
  }

  /** From now on it gets what others send at once. What came before waits in the backlog, marked as such. */
  activate(): void {
    this.active = true
    this.backlog = [...this.#unacknowledged.values()].map(stanza => ({
      ...stanza,
      attrs: { ...stanza.attrs, offline: '1' },
    }))
  }
}

/** Several devices may report on one message, each of which counts. */
const slotOf = (tag: string | undefined, id: string | undefined, from: string | undefined) =>
  tag === 'message' ? `${tag} ${id}` : `${tag} ${id} ${from}`
