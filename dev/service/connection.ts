import { deflateSync } from 'node:zlib'
import type { WebSocket } from 'ws'
import { USER_SERVER } from '../../lib/Defaults/settings'
import { type BinaryNode, encodeBinaryNode } from '../../lib/WABinary'
import type { PairingOffer } from './accounts'
import type { ClientDevice } from './client-device'
import type { Link } from './devices'

/** Larger stanzas go out compressed. */
const COMPRESS_FROM = 1024
/** The flags byte before a compressed stanza. */
const COMPRESSED = Buffer.of(2)

/** A client behind its handshake: what the service says to it, and how it ends or spoils the connection. */
export class Connection implements Link {
  /** Set from its login on. */
  device?: ClientDevice
  /** How a phone links the client that is not linked yet. */
  offer?: PairingOffer
  readonly #asked = new Map<string, (reply: BinaryNode) => void>()
  #isSilent = false

  constructor(
    readonly socket: WebSocket,
    /** Routing information that the client brought from an earlier login. */
    readonly routingInfo: Uint8Array | undefined,
    /** Writes one sealed frame. */
    readonly write: (payload: Uint8Array) => void,
    readonly seal: (plaintext: Uint8Array) => Buffer,
  ) {}

  send(stanza: BinaryNode): void {
    if (this.#isSilent) return
    const plain = encodeBinaryNode(stanza)
    const isLong = plain.length >= COMPRESS_FROM
    this.write(this.seal(isLong ? Buffer.concat([COMPRESSED, deflateSync(plain.subarray(1))]) : plain))
  }

  /** Does something that would send stanzas, and sends none. */
  silently(work: () => void): void {
    this.#isSilent = true
    work()
    this.#isSilent = false
  }

  /** Sends a request and waits for the client's answer. */
  ask(request: BinaryNode): Promise<BinaryNode> {
    const id = `service-${this.#asked.size + 1}`
    return new Promise((answered, failed) => {
      this.#asked.set(id, answered)
      this.socket.once('close', () => failed(new Error(`the client left without answering ${id}`)))
      this.send({ ...request, attrs: { from: USER_SERVER, id, ...request.attrs } })
    })
  }

  /** Takes a stanza that answers one of the service's own requests. */
  answer(reply: BinaryNode): void {
    this.#asked.get(`${reply.attrs.id}`)?.(reply)
  }

  /** Ends the stream: by a code, by a reason such as "conflict", or both. */
  streamError({ code, reason, type }: { code?: number; reason?: string; type?: string }): void {
    const content = reason ? [{ tag: reason, attrs: { type } }] : undefined
    this.send({ tag: 'stream:error', attrs: { code: code?.toString() }, content })
    this.close()
  }

  /** Refuses a login. */
  fail(reason: number): void {
    this.send({ tag: 'failure', attrs: { reason: `${reason}`, location: 'loopback' } })
    this.close()
  }

  /** A frame that was damaged on its way. The next one is in order. */
  sendBrokenFrame(): void {
    const frame = this.seal(encodeBinaryNode({ tag: 'ib', attrs: {} }))
    frame[0]! ^= 1
    this.write(frame)
  }

  /** A frame in order that holds no stanza. */
  sendBrokenStanza(): void {
    this.write(this.seal(Buffer.from([0, 248, 5, 255])))
  }

  /** Closes as a service does, once what it said is on its way. */
  close(): void {
    queueMicrotask(() => this.socket.close())
  }

  /** Breaks off without a word, as a lost network does. */
  cut(): void {
    this.socket.terminate()
  }
}
